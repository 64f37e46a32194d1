import './config.css';
import { Button } from '@mantine/core';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { DekurzJSON } from 'shared/entry-json';
import { escapeHtml } from 'shared/escape-html';
import hotkeyMap from 'shared/hotkeyMap';
import type { Providers } from 'shared/requests/accounts';
import { dekurzToJSON, JSONToDekurz, sectionsToJSON } from 'zavuvavez/data';
import { openPrompt } from '#libs/dialogs';
import { dispatch, globalState } from '#libs/store';
import { setVmRef, unsetVmRef } from '#libs/view-models';
import { sagaSetSpeedDialItems, selBusy } from '#reducers/app';
import { type CurrentUser, sagaCuUpdate, selCurrentIdentityCode } from '#reducers/current-user';
import { AS_FORM, EditorMulti, EditorPlace } from '#resources/editor/editor-multi.tsx';
import { changedSettings, setElsewhere, settingsSections } from '#resources/settings/settings-form';
import { reported } from '#sagas/apis/api-helpers';
import { Busy } from '#services/Busy';
import { apiS } from '#services/endpoints';
import { navigateBack } from '#services/router';
import { fetchUserData } from '#services/user-data';

interface Settings {
  readonly account: CurrentUser;
  readonly providers: Providers;
}

/** As the server has them now: they may have been changed elsewhere. */
async function load(): Promise<Settings> {
  const account = await fetchUserData(selCurrentIdentityCode(globalState()));
  return { account, providers: await apiS.ask('GET accounts/:id/settings', {}, { at: { id: account.id } }) };
}

/** The settings of the user, and of his identities and care providers where he sets them up. */
export default function ConfigPage() {
  const [settings, setSettings] = useState<Settings>();
  useEffect(() => {
    let isAwaited = true;
    reported('settingsGet', load).then((loaded) => {
      if (!isAwaited) return;
      if (loaded) setSettings(loaded);
      else navigateBack();
    });
    return () => {
      isAwaited = false;
    };
  }, []);
  return (
    <section className="panel config-page" aria-label="Konfigurácia">
      <h2>Konfigurácia</h2>
      {settings && <Form {...settings} />}
    </section>
  );
}

function buildEditor({ account, providers }: Settings): EditorMulti {
  const sections = settingsSections(account, providers);
  const editor = new EditorMulti({ appData: {}, options: { ...AS_FORM, sections } });
  editor.setValue(JSONToDekurz(sectionsToJSON(sections), sections), 'settings', true);
  return editor;
}

/** Who changes what somebody else has changed meanwhile decides which of both holds. Without an answer of the server nothing is saved. */
async function mayReplace(changed: DekurzJSON, { account, providers }: Settings): Promise<boolean> {
  Busy.on(false);
  const now = await reported('settingsGet', load).finally(() => Busy.off());
  if (!now) return false;
  const others = setElsewhere(changed, settingsSections(account, providers), settingsSections(now.account, now.providers));
  if (others.length === 0) return true;
  const rows = others.map(({ label, text }) => `<li>${escapeHtml(label)} <b>${escapeHtml(text) || '(prázdne)'}</b></li>`);
  const body = `Medzitým niekto iný nastavil:<ul>${rows.join('')}</ul>Chcete to <strong>prepísať</strong>?`;
  return !(await openPrompt({ body, focusCancel: true })).wasCancelled;
}

const contentOf = (editor: EditorMulti) => dekurzToJSON(editor.getValue() ?? '');

function Form({ account, providers }: Settings) {
  const [editor] = useState(() => buildEditor({ account, providers }));
  const before = useRef<ReturnType<typeof contentOf>>({});
  useLayoutEffect(() => {
    before.current = contentOf(editor);
    const isFilled = () => Object.keys(changedSettings(before.current, contentOf(editor), account)).length > 0;
    setVmRef('settings', { viewModel: { isFilled, focusEditor: () => editor.focus() } });
    return () => unsetVmRef('settings');
  }, [editor, account]);

  const { save, cancel } = useMemo(() => {
    const leave = () => (editor.ctl?.getOpenDropdown() ? editor.closeActiveDropdown() : navigateBack());
    const confirm = async () => {
      editor.blur();
      await editor.settled();
      const data = changedSettings(before.current, contentOf(editor), account);
      if (Object.keys(data).length === 0) return navigateBack();
      const wrong = editor.el.querySelector<HTMLElement>('[data-name][data-error]:not(.hidden)');
      if (wrong) return editor.ctl?.focusEditable(wrong);
      if (selBusy(globalState()).active > 0) return; // pressed twice: each save would lead one page back
      if (!(await mayReplace(data, { account, providers }))) return;
      dispatch(sagaCuUpdate({ data, navigateBack: true, onSaved: () => editor.cleanFiles() }));
    };
    return { save: () => void confirm(), cancel: leave };
  }, [editor, account, providers]);

  useEffect(() => {
    const items = [
      { label: 'Potvrdiť', icon: 'done', keyShortcut: hotkeyMap.dialogSubmit, callback: save },
      { label: 'Zrušiť', icon: 'clear', keyShortcut: hotkeyMap.dialogClose, callback: cancel },
    ];
    dispatch(sagaSetSpeedDialItems({ items }));
    editor.focus();
  }, [editor, save, cancel]);

  return (
    <>
      <EditorPlace editor={editor} />
      <footer>
        <Button variant="default" title="Zmeny sa neuložia" onClick={cancel}>
          Zrušiť
        </Button>
        <Button title="Uložiť nastavenia" onClick={save}>
          Uložiť nastavenia
        </Button>
      </footer>
    </>
  );
}
