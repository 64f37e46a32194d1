import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { openWindowBridge } from '../../libs/window-bridge.ts';
import { show } from './page.tsx';

interface Outside {
  qvDoingScreenshot(isTaken: boolean): void;
}

/** A number wherever one may stand. All digits are of one width. */
function Patient({ number }: { readonly number: string }) {
  return (
    <div id="patient" key={number}>
      <h2 className="gdpr">{number}</h2>
      <p>
        Pacient <b>{number}</b> {number}
      </p>
      <a href="#x">{number}</a>
      <button type="button">{number}</button>
      <button type="button" className="icon">
        menu <span className="tooltip">{number}</span>
      </button>
      <div style={{ userSelect: 'none', textDecoration: 'underline' }}>{number}</div>
      <div contentEditable suppressContentEditableWarning style={{ color: 'blue' }}>
        {number}
      </div>
      <label className="mantine-InputWrapper-label">
        Číslo <input defaultValue={number} placeholder={number} /> <input placeholder={number} />
      </label>
      <textarea defaultValue={number} />
      <select>
        <option>{number}</option>
      </select>
      <table>
        <tbody>
          <tr>
            <th>{number}</th>
            <td>{number}</td>
          </tr>
        </tbody>
      </table>
      <svg aria-hidden="true">
        <text y="20">{number}</text>
      </svg>
      <iframe title="x" srcDoc={number} />
    </div>
  );
}

test('on a picture for the support nobody can tell one patient from another, also where text is selected', async () => {
  const { render } = await show(null);
  openWindowBridge();
  const { qvDoingScreenshot } = window as unknown as Outside;
  const pictureOf = async (number: string) => {
    render(<Patient number={number} />);
    await expect.element(page.getByRole('heading')).toHaveTextContent(number);
    const element = document.getElementById('patient') as HTMLElement;
    getSelection()?.selectAllChildren(element);
    const withText = await page.screenshot({ element, save: false });
    element.querySelector('input')?.select();
    return withText + (await page.screenshot({ element, save: false }));
  };
  const [one, other] = ['7501011111', '8862264937'];
  expect(await pictureOf(one)).not.toBe(await pictureOf(other));
  qvDoingScreenshot(true);
  expect(await pictureOf(one)).toBe(await pictureOf(other));
  qvDoingScreenshot(false);
  expect(document.body.className).not.toContain('gdpr-safe');
});
