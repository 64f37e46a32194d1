import type { DekurzSectionRecord } from 'shared/entry-json';
import { dekurzToJSON, JSONToSectionsArray } from './data.ts';
import type { Field } from './field.ts';
import type { Section } from './sections.ts';
import { textOf } from './stored-texts.ts';

/** The section of a kind that the patient had got last before the one that is copied; with a field's name, the last one that fills it in. */
type FindLast = (code: string, name?: string) => DekurzSectionRecord | false;

/** New sections may begin with what the patient's last ones said. As long as nobody has changed it, it is true of him alone. */
export const takenOver = (html: string, types: readonly Section[], find: FindLast): readonly string[] =>
  JSONToSectionsArray(dekurzToJSON(html)).flatMap((section) => {
    const type = types.find(({ code }) => code === section.props.type);
    if (!type) return [];
    const isLast = ({ name, _useLastValue, _holds }: Field) => {
      const last = _holds === 'size' ? find(type.code, name) : _useLastValue && find(type.code);
      return last && textOf(section, name) === textOf(last, name);
    };
    return type.fields.filter(isLast).map(({ name }) => `${type.code}.${name}`);
  });
