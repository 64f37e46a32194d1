/** The entry library, as the page's own modules name it. */
export * from 'zavuvavez/fixdata';
