import { expect, test } from 'vitest';
import { readCommand } from '../libs/command.ts';

const b64 = (record: unknown) => encodeURIComponent(Buffer.from(JSON.stringify(record)).toString('base64'));

test.each([
  ['?cmd=news', { cmd: 'news', payload: {} }],
  ['?cmd=tlac%4042&id=&a=1&a=2', { cmd: 'tlac@42', payload: { a: '2' } }],
  [`?cmd=options&a=1&b64=${b64({})}`, { cmd: 'options', payload: { identity: { id: '' } } }],
  [
    `?cmd=tlac@42&b64=${b64({ l: { c: 'A1' }, d: { copies: 2 } })}`,
    { cmd: 'tlac@42', payload: { identity: { id: 'A1' }, params: { followParams: { copies: 2 } } } },
  ],
  [
    `?cmd=open-patient@demographics&b64=${b64({ l: { c: 'A1', p: 'P2', id: '7' }, p: { rc: '855 512 / 1234', lastName: 'Žltá Ľubica', x: 1 } })}`,
    {
      cmd: 'open-patient@demographics',
      payload: {
        identity: { id: 'A1@P2', ezid: '7' },
        patient: { rc: '855512/1234', lastName: 'Žltá Ľubica' },
        params: { updatePatient: { rc: '855512/1234', lastName: 'Žltá Ľubica' } },
      },
    },
  ],
])('the address %s', (search, command) => expect(readCommand(search)).toEqual(command));

test('text in base64 is read in the forms that addresses give it', () => {
  const text = Buffer.from('{"d":"ššš??>>~~"}').toString('base64');
  expect(text).toMatch(/[+/]/);
  for (const form of [text, text.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')])
    expect(readCommand(`?cmd=x&b64=${form}`).payload).toMatchObject({ params: { followParams: 'ššš??>>~~' } });
});

test.each(['', '?cmd=', '?b64=e30=', '?cmd=x&b64=%%%', '?cmd=x&b64=/w==', `?cmd=x&b64=${b64('text')}`])('no command in %j', (search) =>
  expect(() => readCommand(search)).toThrow(),
);
