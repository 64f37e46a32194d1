/*
 * Checks how log text is altered before it goes to the support: `withoutPersons` has to put "…" in
 * place of what could name a person, and leave times, versions and ordinary numbers as they are.
 * Each row pairs a log line with the text expected for it. The line is cut into byte pieces of
 * several sizes, streamed through and compared as a whole.
 */
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { withoutPersons } from '../support/logs.ts';

test.each([
  ['the folder /docs/7551010005 is made', 'the folder /docs/… is made'],
  ['/home/Eva Nová/nález Nová.pdf do C:\\docs\\7551010005\\Nová.DOCX', '….pdf do ….DOCX'],
  ["ENOENT, copyfile '/a/Nová.jpg' -> '/b/Nová.jpg' at /app/index.js:1", "ENOENT, copyfile '…' -> '…' at /app/index.js:1"],
  ['755101/0005, 755101%2F000 and 755101000', '…, … and …'],
  ['at 2026-12-31T05:22:09.621Z took 1234567 ms, id 1798694517027', 'at 2026-12-31T05:22:09.621Z took 1234567 ms, id 1798694517027'],
  ['GET http://md:3000/api/search?queries[]=%40pacient%20nov failed', 'GET http://md:3000/api/search?… failed'],
  [
    `main: qvDispatchSearch ignore "novák 1969" {"lastName":"Nov\\"ák","x":[1,"a"]} can't and isn't`,
    `main: qvDispatchSearch ignore "…" {"lastName":"…","x":[1,"…"]} can't and isn't`,
  ],
  ['not opened: tel:+421905399603 +421 905 399 603 00421905399603 mailto:eva@b.example', 'not opened: tel:… … … mailto:…'],
  ['eva.nova@posta.example at A10482020@P50419020101 of pouchdb@9.0.0/lib', '… at A10482020@P50419020101 of pouchdb@9.0.0/lib'],
  [
    'Výsledok pacienta MUDr. Eva Nová-Malá sa nedá prečítať. Pacient Šuľan už nie je',
    'Výsledok pacienta … sa nedá prečítať. Pacient … už nie je',
  ],
  ['(/ui/?token=abc#/stack) what? yes', '(/ui/?… what? yes'],
])('of the log line "%s" the support gets "%s"', async (line, expected) => {
  // The line stands twice, once before a line break and once at the end of the input without one.
  const bytes = Buffer.from(`${line}\n${line}`);
  // A file comes in pieces that end anywhere, also inside a letter.
  for (const size of [1, 7, 1000]) {
    // Rounding up keeps the shorter rest as a last piece; size 1 splits letters such as "á", which
    // take two bytes.
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, at) => bytes.subarray(at * size, (at + 1) * size));
    expect(await text(Readable.from(withoutPersons(Readable.from(pieces))))).toBe(`${expected}\n${expected}`);
  }
});
