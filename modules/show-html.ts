/** An empty page of no origin: what is shown in it reaches neither host nor any page's storage. */
const NOWHERE = 'data:text/html;charset=utf-8,<!doctype html>';

const replacePage = (html: string, base: string) =>
  addEventListener('DOMContentLoaded', () => {
    // Scripts that are read this way never run.
    const page = new DOMParser().parseFromString(html, 'text/html');
    if (!page.querySelector('base[href]')) page.head.prepend(Object.assign(page.createElement('base'), { href: base }));
    document.documentElement.replaceWith(page.documentElement);
  });

/** Shows HTML that a page has made, without a file or an address that would hold it. Its relative addresses start at `base`. */
export const showHtml = (html: string, base: string) => ({
  url: NOWHERE,
  preload: `(${replacePage})(${JSON.stringify(html)}, ${JSON.stringify(base)});`,
});
