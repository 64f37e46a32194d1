import { type MouseEvent, memo, type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { constructAgeString } from 'shared/cleverData';
import { propsOf, type SearchItem } from 'shared/search-result';
import { PATIENTS, type SearchState } from '#reducers/search';
import { Html } from '#resources/components/html.tsx';
import { qvTooltip } from '#resources/components/qv-tooltip';
import { VeskIcon } from '#resources/components/vesk-icon.tsx';
import { classToIcon } from '#resources/converters/class-to-icon';
import { classToIconStyle } from '#resources/converters/class-to-icon-style';
import { formBuilder, type ShownField } from '#resources/converters/form-builder';
import { secClassToIcon } from '#resources/converters/sec-class-to-icon';
import { truncate } from '#resources/converters/truncate';
import { valToIcon } from '#resources/converters/val-to-icon.tsx';

export const rowId = (index: number): string => `search-result-${index}`;

/** What can be done with a row, by its position. */
interface RowActions {
  readonly onFocusRow: (index: number) => void;
  readonly onChoose: (index: number) => void;
  readonly onSelect: (index: number) => void;
  readonly onMenu: (index: number) => void;
  /** Runs the action that has a button of its own in the row. */
  readonly onAction: (index: number, name: 'action1' | 'action2') => void;
  readonly onComment: (index: number, icon: Element) => void;
}

interface Results extends RowActions {
  readonly state: SearchState;
  readonly isAnswered: boolean;
  /** A field waits for one of the results. */
  readonly isFieldSearch: boolean;
  readonly onChangeViewMode: () => void;
  readonly onCollapse: () => void;
  readonly onEnrich: () => void;
  readonly onLeave: () => void;
  /** Asks the support for what isn't among the instructions. */
  readonly onAsk?: () => void;
}

const MORE = 'Našli sme o mnoho viac výsledkov. Upresnite čo hľadáte.';
const PRINTS = 'print';

const textOf = (value: unknown) => String(value ?? '');

/** The results below the search bar. The line keeps the focus while the mouse chooses. */
export function SearchResults({ state, isAnswered, isFieldSearch, ...given }: Results) {
  const { results, focusedIndex, selectedIds, viewMode, queryInfo, resultsAll, error, collapseState, contextInfo, contextInfoFull } = state;
  // Rows are drawn again only when they change themselves, not with every letter that is typed.
  const actions = useRef<RowActions>(given);
  actions.current = given;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list begins at its focused row too
  useEffect(() => {
    document.getElementById(rowId(focusedIndex))?.scrollIntoView({ block: 'nearest' });
  }, [focusedIndex, results, viewMode]);
  const info = queryInfo.length === 0 && !resultsAll ? [MORE] : queryInfo;
  const isEnrichable = isAnswered && results.some((item) => item.classId === PATIENTS && !item.info);
  return (
    <>
      {!collapseState && (
        <div
          className="search-overlay"
          onMouseDown={(event) => {
            event.preventDefault();
            given.onLeave();
          }}
        />
      )}
      <div className={`search-results ${viewMode} ${collapseState ? 'collapsed' : ''}`} onMouseDown={(event) => event.preventDefault()}>
        <div className="info">
          <button
            type="button"
            tabIndex={-1}
            className="icon"
            title="Skryť/zobraziť výsledný zoznam"
            aria-expanded={!collapseState}
            onClick={given.onCollapse}
          >
            {collapseState ? 'expand_more' : 'expand_less'}
          </button>
          <button
            type="button"
            tabIndex={-1}
            title={qvTooltip('sbChangeViewMode', 'Spôsob zobrazenia záznamov výsledku')}
            onClick={given.onChangeViewMode}
          >
            {viewMode === 'normal' ? 'Zhustené' : 'Bežné'}
          </button>
          {given.onAsk && (
            <button
              type="button"
              tabIndex={-1}
              title={'Nenašli ste odpoveď na Vašu otázku?\nKliknite sem a pošlite nám tiket, a my Vám pošleme návod, alebo Vám zavoláme.'}
              onClick={given.onAsk}
            >
              Nenašli ste odpoveď na Vašu otázku? Kliknite sem.
            </button>
          )}
          <p role="status">{error ? `${error} [vyhľadávanie]` : isAnswered && info.join(' ')}</p>
          {isEnrichable && (
            <button type="button" tabIndex={-1} title={qvTooltip('sbEnrichResults', 'Zobraziť viac informácií')} onClick={given.onEnrich}>
              Zistiť viac
            </button>
          )}
          {isAnswered && contextInfo && (
            <div className="context" title={contextInfoFull?.join('\n')}>
              {contextInfo}
            </div>
          )}
        </div>
        {!collapseState && (
          <List
            results={results}
            focusedIndex={focusedIndex}
            selectedIds={selectedIds}
            isCompact={viewMode === 'compact'}
            isFieldSearch={isFieldSearch}
            actions={actions}
          />
        )}
        {!isAnswered && !error && <div className="progress" />}
      </div>
    </>
  );
}

interface ListProps extends Pick<SearchState, 'results' | 'focusedIndex' | 'selectedIds'> {
  readonly isCompact: boolean;
  readonly isFieldSearch: boolean;
  readonly actions: RefObject<RowActions>;
}

const List = memo(function List({ results, focusedIndex, selectedIds, ...shared }: ListProps) {
  const [first] = results;
  // The menu of a selection is the speed dial; patients can be merged into one of them.
  const hasMenu = selectedIds.length === 0 || first?.classId === PATIENTS;
  return (
    <div id="search-results" className="list" role="listbox" aria-label="Výsledky">
      {results.map((item, index) => (
        <Row
          key={`${item.classId}/${item.itemId}`}
          item={item}
          index={index}
          isFocused={index === focusedIndex}
          isSelected={selectedIds.includes(item.itemId)}
          hasMenu={hasMenu}
          isPrint={first?.classId === PRINTS}
          {...shared}
        />
      ))}
    </div>
  );
});

interface RowProps extends Pick<ListProps, 'isCompact' | 'isFieldSearch' | 'actions'> {
  readonly item: SearchItem;
  readonly index: number;
  readonly isFocused: boolean;
  readonly isSelected: boolean;
  readonly hasMenu: boolean;
  readonly isPrint: boolean;
}

const Row = memo(function Row({ item, index, isFocused, isSelected, isCompact, ...row }: RowProps) {
  const { classId, disabled, displayDesc1, displayDesc2 } = item;
  const { birthDate } = propsOf(item) as { readonly birthDate?: string };
  const subtitle = classId === PATIENTS && birthDate ? constructAgeString(birthDate) : textOf(item.displaySubtitle);
  const summary = textOf(displayDesc1);
  // An entry of the history has no name, but a summary.
  const name = textOf(item.displayName) || textOf(item.text ?? item.label) || summary;
  const descriptions = { desc1: name === summary ? '' : summary, desc2: textOf(displayDesc2) };
  const { ztatuz } = (item.info ?? {}) as { readonly ztatuz?: { readonly isActive?: boolean } };
  const classes = [
    isFocused && 'qv-focused',
    isSelected && 'selected',
    disabled && 'qv-disabled',
    ztatuz?.isActive === false && 'non-active',
    item._cssClass,
  ];
  const legend = (part: string) => formBuilder(item, `legend.${part}`) || undefined;
  const all = formBuilder(item, 'props');
  // That it comes more than once says no more than a mark behind the name.
  const marks = all.filter(({ field }) => field === 'displayProps.duplicates');
  const fields = all.filter((each) => !marks.includes(each));
  const showField = (field: ShownField) => (
    <Field key={field.field} {...field} onComment={(icon) => row.actions.current.onComment(index, icon)} />
  );
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: keys act in the line
    <div
      id={rowId(index)}
      role="option"
      tabIndex={-1}
      aria-selected={isFocused}
      className={classes.filter(Boolean).join(' ')}
      onClick={() => row.actions.current.onFocusRow(index)}
      onDoubleClick={() => row.actions.current.onChoose(index)}
    >
      <Selector item={item} isSelected={isSelected} onSelect={() => row.actions.current.onSelect(index)} />
      <Code text={item.displayCode1} length={12} className={item['displayCode1-class']} title={legend('c1')} />
      {!isCompact && <Code text={item.displayCode2} length={14} className={item.code2css ?? 'empty'} title={legend('c2')} />}
      <div className="main">
        <span className="name" title={legend('dn')}>
          {name}
        </span>
        {marks.map(showField)}
        {!isCompact && subtitle && (
          <span className={`soft ${textOf(item.subtitleCssClass)}`} title={legend('st')}>
            {subtitle}
          </span>
        )}
        {fields.length > 0 && <div className="props">{fields.map(showField)}</div>}
      </div>
      {!isCompact && Boolean(descriptions.desc1 || descriptions.desc2) && (
        <div className="desc">
          <span title={legend('desc1')}>{descriptions.desc1}</span>
          <span title={legend('desc2')}>{descriptions.desc2}</span>
        </div>
      )}
      <div className="actions">
        {row.isFieldSearch && !disabled && <RowButton icon="done" title="zvoliť" onClick={() => row.actions.current.onChoose(index)} />}
        {row.isPrint && (
          <>
            <RowButton icon="settings" title="cez nastavenia" onClick={() => row.actions.current.onAction(index, 'action2')} />
            <RowButton icon="print" title="tlačiť" onClick={() => row.actions.current.onAction(index, 'action1')} />
          </>
        )}
        {row.hasMenu && (
          <RowButton
            id={`${rowId(index)}-menu`}
            icon="menu"
            title={qvTooltip('sbShowAllActions', 'Ukáž menu akcií')}
            onClick={() => setTimeout(() => row.actions.current.onMenu(index))}
          />
        )}
      </div>
    </div>
  );
});

/** The icon of the class is also what selects the row. */
function Selector({
  item,
  isSelected,
  onSelect,
}: {
  readonly item: SearchItem;
  readonly isSelected: boolean;
  readonly onSelect: () => void;
}) {
  const second = secClassToIcon(item);
  const icon = classToIcon(item);
  return (
    <button
      type="button"
      tabIndex={-1}
      className={`selector ${classToIconStyle(item) ?? ''}`}
      title={`typ záznamu: ${item.classId}\noznačiť?`}
      aria-pressed={isSelected}
      disabled={Boolean(item.disabled)}
      onClick={(event) => {
        event.stopPropagation();
        onSelect();
      }}
    >
      {(isSelected || icon || !second) && <span className="icon">{isSelected ? 'check_box' : icon || 'check_box_outline_blank'}</span>}
      {!isSelected && second && (
        <VeskIcon icon={second} width={icon ? 12 : 22} height={icon ? 12 : 22} {...(icon && { className: 'sec' })} />
      )}
    </button>
  );
}

interface CodeProps {
  readonly text: unknown;
  readonly length: number;
  readonly className: unknown;
  readonly title: string | undefined;
}

const Code = ({ text, length, className, title }: CodeProps) => (
  <span className={`code ${textOf(className)}`} title={title}>
    {truncate(textOf(text), length)}
  </span>
);

function Field({
  label,
  labelIcon,
  iconCssClass = '',
  cssClass,
  value,
  field,
  onComment,
}: ShownField & { onComment: (icon: Element) => void }) {
  const ofField: ReactNode = labelIcon ? (
    <span className={`icon ${iconCssClass}`} title={label}>
      {labelIcon}
    </span>
  ) : (
    label && <Html text={label} className={iconCssClass} />
  );
  const showComment = (event: MouseEvent) => {
    event.stopPropagation();
    onComment(event.currentTarget);
  };
  if (field === 'comment') {
    return (
      <button type="button" tabIndex={-1} className={cssClass} onClick={showComment}>
        {ofField}
      </button>
    );
  }
  return (
    <span className={cssClass}>
      {ofField}
      {value.map(({ display, hover, cssClass: style }, at) =>
        display ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: values of a field have no other name
          <span key={at} className={style} title={hover}>
            {valToIcon(display)}
          </span>
        ) : null,
      )}
    </span>
  );
}

interface RowButtonProps {
  readonly id?: string;
  readonly icon: string;
  readonly title: string;
  readonly onClick: () => void;
}

const RowButton = ({ icon, ...button }: RowButtonProps) => (
  <button type="button" tabIndex={-1} className="icon" {...button}>
    {icon}
  </button>
);
