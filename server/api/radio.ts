import type { FastifyInstance } from 'fastify';
import { notFound } from '#errors';
import { route } from '#http';

const RATE = 8000;
const NOTE = 0.5;

/** Notes one after the other, each fading away, as a WAV file with one byte for a sample. */
function melody(...notes: readonly number[]): Buffer {
  const length = RATE * NOTE;
  const samples = Uint8Array.from({ length: notes.length * length }, (_, index) => {
    const at = index % length;
    const loudness = Math.min(at / 80, 1) * (1 - at / length);
    return 128 + 60 * loudness * Math.sin((2 * Math.PI * (notes[Math.floor(index / length)] ?? 0) * at) / RATE);
  });
  const head = Buffer.alloc(44);
  head.write('RIFF');
  head.writeUInt32LE(36 + samples.length, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(RATE, 24);
  head.writeUInt32LE(RATE, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write('data', 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}

/** Nothing here comes from outside, so the stations are melodies of the server's own. */
const stations = [
  { id: 'zvonkohra', name: 'Zvonkohra', notes: [523, 659, 784, 1047, 784, 659, 523, 392] },
  { id: 'uspavanka', name: 'Uspávanka', notes: [330, 330, 392, 330, 330, 392, 330, 392, 523, 494, 440, 440, 392] },
];

export function radioRoutes(api: FastifyInstance): void {
  route(api, 'GET radio', async () => stations.map(({ id, name }) => ({ name, href: `/api/radio/${id}.wav` })));
  // Players ask for it by its plain address.
  api.get<{ Params: { id: string } }>('/radio/:id.wav', { config: { login: 'none' } }, async ({ params: { id } }, reply) => {
    const station = stations.find((each) => each.id === id);
    if (!station) throw notFound(id);
    return reply.type('audio/wav').send(melody(...station.notes));
  });
}
