import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { withoutPersons } from '../support/logs.ts';

test.each([
  ['saved to /docs/7551010005/nález.pdf', 'saved to /docs/…/nález.pdf'],
  ['755101/0005, 755101%2F000 and 755101000', '…, … and …'],
  ['at 2026-12-31T05:22:09.621Z took 1234567 ms, id 1798694517027', 'at 2026-12-31T05:22:09.621Z took 1234567 ms, id 1798694517027'],
  ['GET http://md:3000/api/search?queries[]=%40pacient%20nov failed', 'GET http://md:3000/api/search?… failed'],
  ['(/ui/?token=abc#/stack) what? yes', '(/ui/?… what? yes'],
])('of the log line "%s" the support gets "%s"', async (line, expected) => {
  const bytes = Buffer.from(`${line}\n${line}`);
  // A file comes in pieces that end anywhere, also inside a letter.
  for (const size of [1, 7, 1000]) {
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, at) => bytes.subarray(at * size, (at + 1) * size));
    expect(await text(Readable.from(withoutPersons(Readable.from(pieces))))).toBe(`${expected}\n${expected}`);
  }
});
