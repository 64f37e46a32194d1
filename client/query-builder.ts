/** The page is part of the one around it and looks like it. What it shows comes with the reports. */
const sheets = parent.document.querySelectorAll('link[rel="stylesheet"], style');
document.head.prepend(...[...sheets].map((sheet) => sheet.cloneNode(true)));
document.head.append(Object.assign(document.createElement('script'), { type: 'module', src: 'data/reports/query-builder.report.js' }));
