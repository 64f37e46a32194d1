import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';

/** Until the worker answers for the first time, beside an empty one; 1,000 entries, beside joining what came out. */
export type Times = Readonly<Record<'ready' | 'empty' | 'rendered' | 'joined', number>>;

const field = (value: string, props = {}) => ({ value, props });
const line = 'Pacient udáva bolesť hlavy, teplotu 38,5&nbsp;°C &lt; 3 dni; <b>bez alergií</b>.<br>';
const drug = (name: string) => ({
  id: field(`[12345] ${name} 500 mg|tbl 24`, { id: 12345, idClassid: 'liek', idAtc: 'N02BE01', propCena: 1.5 }),
  schedule: field('1-0-1-0, tableta(y) denne perorálne', { propType: 'PEV1', propParts_morning: 1, propParts_evening: 1 }),
  qty: field('2', { propValue: 2 }),
  barcode: field('1234567890'),
  status: field('1'),
});

/** An ordinary visit: what the patient says, what is found, a diagnosis, two drugs, a performance, results, a conclusion. */
function visit(number: number): DekurzJSON {
  const sections: [code: string, value: DekurzSectionRecord['value']][] = [
    ['s', { s: field(`${number}. ${line.repeat(3)}`) }],
    ['o', { o: field(line.repeat(4)) }],
    ['vd', { id: field('[J06.9] Akútny zápal horných dýchacích ciest', { id: 'J06.9', idClassid: 'diagnoza' }) }],
    ['r', drug('PARALEN')],
    ['r', drug('IBALGIN')],
    ['vv', { id: field('[63] Komplexné vyšetrenie', { id: '63', propCena: 12.5 }), count: field('1') }],
    ['b-lv', { date: field('05.03.2026 08:30', { propValue: '2026-03-05T07:30:00.000Z' }), lab: field('Alfa') }],
    ['lv', { id: field('[CRP] CRP (mg/l) [0-5]'), value: field('12,5'), rank: field('+') }],
    ['lv', { id: field('[GLU] Glukóza (mmol/l) [3.9-5.6]'), value: field('5,1') }],
    ['z', { z: field(line) }],
  ];
  const json: Record<string, DekurzSectionRecord[]> = {};
  sections.forEach(([code, value], order) => {
    json[code] ??= [];
    json[code].push({ id: order + 1, order, props: { type: code }, value });
  });
  return json;
}

const start = (code: string) => new Worker(URL.createObjectURL(new Blob([code], { type: 'text/javascript' })));

/** Sends the tasks at once; gives the answers and the time until the last one. */
function answersOf(worker: Worker, tasks: readonly object[]): Promise<{ time: number; texts: string[] }> {
  return new Promise((resolve, reject) => {
    const texts: string[] = [];
    const began = performance.now();
    worker.onerror = reject;
    worker.onmessage = ({ data }) => {
      texts.push(data.res);
      if (texts.length === tasks.length) resolve({ time: performance.now() - began, texts });
    };
    for (const task of tasks) worker.postMessage(JSON.stringify(task));
  });
}

/** Joins the parts that it is sent. */
const joiner = 'onmessage = ({ data }) => postMessage({ res: JSON.parse(data).parts.join("</section>") })';

export async function measure(code: string, renderer: string): Promise<Times> {
  const task = (json: DekurzJSON) => ({ _type: 'json2html', refId: '1', type: 'examination', renderer, json });
  const [before, worker] = [performance.now(), start(code)];
  await answersOf(worker, [task({})]);
  const ready = performance.now() - before;
  const [beforeEmpty, other] = [performance.now(), start(joiner)];
  await answersOf(other, [{ parts: [] }]);
  const empty = performance.now() - beforeEmpty;

  const visits = Array.from({ length: 1000 }, (_, number) => task(visit(number)));
  await answersOf(worker, visits);
  const { time: rendered, texts } = await answersOf(worker, visits);
  const { time: joined } = await answersOf(
    other,
    texts.map((text) => ({ parts: text.split('</section>') })),
  );
  return { ready, empty, rendered, joined };
}
