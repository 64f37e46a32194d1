import { Html } from '#resources/components/html.tsx';
import './hr-findings.css';

/** What the checks of an entry have found, each in a line. */
export const HrFindings = ({ texts }: { readonly texts: readonly string[] }) => (
  <ul className="hr-findings">
    {texts.map((text, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
      <li key={index}>
        <Html text={text} />
      </li>
    ))}
  </ul>
);
