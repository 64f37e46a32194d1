/** Tags, e-mail addresses and phone numbers that were typed into the title of an appointment, as "tag:", "mail:" and "tel:" texts. */
export function parseAppointmentForContactInfo(appointment: { readonly title?: string | null }): string[] {
  return (appointment.title ?? '').split(/\s+/).flatMap((piece) => contact(piece) ?? []);
}

function contact(piece: string): string | undefined {
  if (piece.startsWith('#')) return `tag:${piece.slice(1).toLowerCase()}`;
  if (/^[\p{L}\d._%+-]+@[\p{L}\d.-]+/u.test(piece)) return `mail:${piece.toLowerCase()}`;
  if (!/^\+?\d{10,}$/.test(piece)) return undefined;
  if (piece.startsWith('+')) return `tel:${piece}`;
  if (piece.startsWith('00')) return `tel:+${piece.slice(2)}`;
  return piece.startsWith('0') ? `tel:+421${piece.slice(1)}` : `tel:+${piece}`;
}
