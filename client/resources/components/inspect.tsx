import { Icon } from '#resources/components/icon.tsx';
import './inspect.css';
import { useEffect, useMemo, useRef } from 'react';
import { htmlStringify, treeCtrl } from 'shared/html-stringify';
import { withoutSecrets } from 'shared/without-secrets';
import type { InspectModel, PromptOutput } from '#libs/dialogs';
import { copyToClipboard } from '#libs/page-helpers';
import { Prompt } from '#resources/components/prompt.tsx';
import type { DialogProps } from '#services/dialogs';

/** Shows developers a value as a tree whose branches fold. Secrets are left out, also of the copy. */
export function Inspect({ model: { json, ...prompt }, dialog }: DialogProps<InspectModel, PromptOutput>) {
  const value = useMemo(() => withoutSecrets(json), [json]);
  const html = useMemo(() => ({ __html: htmlStringify(value) }), [value]);
  const tree = useRef<HTMLDivElement>(null);
  useEffect(() => treeCtrl(tree.current), []);
  const body = (
    <div className="inspected">
      <button type="button" title="copy to clipboard" onClick={() => copyToClipboard(JSON.stringify(value))}>
        <Icon name="content_copy" />
        <b>JSON</b>
      </button>
      {/* biome-ignore lint/security/noDangerouslySetInnerHtml: escaped */}
      <div ref={tree} className="tree" dangerouslySetInnerHTML={html} />
    </div>
  );
  return <Prompt model={{ hasOk: false, cssClass: 'debug', ...prompt, body }} dialog={dialog} />;
}
