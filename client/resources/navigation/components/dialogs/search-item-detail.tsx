import './search-item-detail.css';
import { Button } from '@mantine/core';
import { jsonDotized } from 'shared/cleverUtils';
import type { SearchItem } from 'shared/search-result';
import { fieldsOfClass } from '#configs/class-options';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import { classToIcon } from '#resources/converters/class-to-icon';
import { formBuilder, type ShownField } from '#resources/converters/form-builder';
import { formValFlat } from '#resources/converters/form-val-flat';
import type { DialogProps } from '#services/dialogs';

/** All that is known of an item of a code list. */
export function SearchItemDetail({ model: item, dialog }: DialogProps<SearchItem, never>) {
  const { classId } = item;
  const header = (
    <>
      {fieldsOfClass(classId, 'detail')?.title}
      <span className="icon" title={classId}>
        {classToIcon(item)}
      </span>
    </>
  );
  const close = (
    <Button variant="default" data-focus onClick={() => dialog.cancel()}>
      Zrušiť
    </Button>
  );
  return (
    <Dialog dialog={dialog} className="detail-dialog" header={header} footer={close}>
      {formBuilder(item, 'detail').map((field) => (
        <Field key={field.field} {...field} />
      ))}
      {import.meta.env.DEV && (
        <>
          <h3>Payload</h3>
          <pre className="json-dump">{jsonDotized(item)}</pre>
        </>
      )}
    </Dialog>
  );
}

function Field({ label, labelIcon, labelAbove, value }: ShownField) {
  return (
    <>
      {labelAbove === false && <hr />}
      {labelAbove && value.length > 0 && <h3>{labelAbove}</h3>}
      <div className="field">
        {labelIcon ? (
          <span className="icon" title={label}>
            {labelIcon}
          </span>
        ) : (
          <Html text={label} className="label" />
        )}
        {value.length > 0 && <Html text={formValFlat(value)} />}
      </div>
    </>
  );
}
