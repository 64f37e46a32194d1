/** Imported first wherever entries are rendered without a page. */
import { parseHTML } from 'linkedom/worker';
import { useMarkupDocument } from './markup.ts';

useMarkupDocument(parseHTML('<!doctype html><html><head></head><body></body></html>').document);
