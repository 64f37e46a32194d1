import { expect, test } from 'vitest';
import { sectionsToJSON } from 'zavuvavez/data';
import { Field, FieldPassword } from 'zavuvavez/fields';
import { Section } from 'zavuvavez/sections';
import { setElsewhere } from '../resources/settings/settings-form.ts';

test('who has changed a setting that a colleague has set meanwhile reads it, but no password', () => {
  const form = (name: string, password: string) => [
    new Section('A1@P1', 'Identita', '', [
      new Field('name', 'názov').setValue(name),
      new FieldPassword('attachment_password', 'heslo').setValue(password),
      new Field('other', 'iné').setValue(name),
    ]),
  ];
  const { other: _untouched, ...value } = sectionsToJSON(form('Moja', 'moje'))['A1@P1']?.[0]?.value ?? {};
  const changed = { 'A1@P1': [{ id: 1, order: 0, props: { type: 'A1@P1' }, value }] };
  expect(setElsewhere(changed, form('Stará', 'staré'), form('Nová', 'tajné'))).toEqual([
    { label: 'Identita: názov', text: 'Nová' },
    { label: 'Identita: heslo', text: '••••••' },
  ]);
});
