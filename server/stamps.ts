/** When a record is changed, always later than its last change; `changed` elsewhere, if it comes from there and that is over. */
export function nextStamp(last?: string, changed?: unknown): string {
  const elsewhere = Date.parse(String(changed)) || Number.POSITIVE_INFINITY;
  return new Date(Math.max(Math.min(Date.now(), elsewhere), last ? Date.parse(last) + 1 : 0)).toISOString();
}
