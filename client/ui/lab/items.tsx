import { memo } from 'react';
import { type LabItem, TAG_TYPES, type TagType } from 'shared/lab-catalogue';
import { cleanHtml } from 'zavuvavez/clean-html';
import { openUrl } from '#libs/open-url';
import { Icon } from '#resources/components/icon.tsx';
import { useLab } from './context.ts';
import { clinicalLabelsOf, isTestItem } from './selection.ts';

export const TAG_ICONS: Readonly<Partial<Record<TagType, string>>> = {
  [TAG_TYPES.my]: 'person',
  [TAG_TYPES.form]: 'description',
  [TAG_TYPES.common]: 'star',
  [TAG_TYPES.group]: 'folder',
};

/** HTML of the catalogue. */
export const Rich = memo(({ html }: { readonly html: string }) => (
  // biome-ignore lint/security/noDangerouslySetInnerHtml: cleaned
  <span dangerouslySetInnerHTML={{ __html: cleanHtml(html) }} />
));

/** An icon that tells more when the mouse or the keys rest on its badge. */
const Hint = ({ icon, html, text, isGrave = false }: { icon: string; html?: string; text?: string; isGrave?: boolean }) => (
  <span className={isGrave ? 'hint grave' : 'hint'}>
    <Icon name={icon} />
    <span className="hint-text">{html === undefined ? text : <Rich html={html} />}</span>
  </span>
);

interface BadgeProps {
  readonly item: Pick<LabItem, 'label'> & Partial<LabItem>;
  readonly isOn: boolean;
  readonly isGroup?: boolean;
  readonly onClick: () => void;
  readonly onRemove?: () => void;
}

/** An item of the request or of what belongs to another, with all that the catalogue says of it. */
export function Badge({ item, isOn, isGroup = false, onClick, onRemove }: BadgeProps) {
  const { page } = useLab();
  const { url } = item;
  const clinical = isTestItem(item) && clinicalLabelsOf(item, page.clinical);
  return (
    <span className={['badge', isGroup && 'group', isOn && 'on'].filter(Boolean).join(' ')}>
      <button type="button" className="name" aria-pressed={isOn} onClick={onClick}>
        {item.type && item.type !== TAG_TYPES.group && <Icon name={TAG_ICONS[item.type]} />}
        {item.label}
        {clinical && <Hint icon="monitor_heart" text={clinical} />}
        {item.desc && <Hint icon="info" html={item.desc} />}
        {item.note && <Hint icon="warning" html={item.note} isGrave />}
      </button>
      {url && (
        <button type="button" title={url} aria-label={`Otvoriť ${url}`} onClick={() => openUrl(url)}>
          <Icon name="link" />
        </button>
      )}
      {onRemove && (
        <button type="button" title="Odobrať" aria-label={`Odobrať ${item.label}`} onClick={onRemove}>
          <Icon name="close" />
        </button>
      )}
    </span>
  );
}
