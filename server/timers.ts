// What a practice does later, or now and then. It ends with the practice, and keeps no process alive.

export function later(milliseconds: number, ending: AbortSignal, work: () => void): void {
  const cancel = () => clearTimeout(timer);
  const timer = setTimeout(() => {
    ending.removeEventListener('abort', cancel);
    work();
  }, milliseconds).unref();
  ending.addEventListener('abort', cancel, { once: true });
}

export function regularly(milliseconds: number, ending: AbortSignal, work: () => void): void {
  const timer = setInterval(work, milliseconds).unref();
  ending.addEventListener('abort', () => clearInterval(timer), { once: true });
}
