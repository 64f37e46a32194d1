/** A text cut to its first letters, for places of a fixed width. `truncateText` cuts between words. */
export const truncate = (text: string, length = 10): string => (text.length > length ? `${text.slice(0, length)}…` : text);
