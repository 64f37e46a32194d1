import 'zavuvavez/date-picker.css';
import type { QueryBuilderConfig, QueryBuilderPage } from 'shared/query-builder';

interface QueryBuilderProps {
  readonly config: QueryBuilderConfig;
  readonly onReady: (page: QueryBuilderPage) => void;
  /** Keys pressed inside don't reach the page around it. Those that the builder has used itself don't come. */
  readonly onKey: (event: KeyboardEvent) => void;
}

/** The page in which the user fills in a filter. */
export function QueryBuilder({ config, onReady, onKey }: QueryBuilderProps) {
  const loaded = (frame: HTMLIFrameElement) => {
    const page = frame.contentWindow as (Window & Partial<QueryBuilderPage>) | null;
    if (!page?.initQueryBuilder) return console.error('the query builder was not loaded');
    page.addEventListener('keydown', (event) => event.defaultPrevented || onKey(event));
    page.initQueryBuilder(config);
    onReady(page as QueryBuilderPage);
  };
  return (
    <iframe
      id="query-builder"
      title={config.title ?? 'Filter'}
      className="query-builder"
      sandbox="allow-scripts allow-same-origin allow-popups allow-modals"
      src="query-builder.html"
      onLoad={({ currentTarget }) => loaded(currentTarget)}
    />
  );
}
