import type { MouseEvent } from 'react';
import { actionsOf, lookOf } from '#libs/message-buttons';
import { executeMessageAction } from '#libs/open-message';
import { globalState } from '#libs/store';
import { pushModelsToStore } from '#libs/view-models';
import type { MessageButton } from '#reducers/messages';
import { actionDropdown } from '#resources/components/action-dropdown';
import { Html } from '#resources/components/html.tsx';

/** Runs what the button stands for. */
function runDefault(button: MessageButton): void {
  pushModelsToStore(); // what was typed counts
  const { defaultAction } = button;
  const code = typeof defaultAction === 'function' ? defaultAction(globalState()) : defaultAction;
  const action = actionsOf(button).find((each) => each.code === code);
  if (action) void executeMessageAction(action);
}

function showActions(event: MouseEvent, button: MessageButton): void {
  event.preventDefault();
  if (button.progress) return;
  pushModelsToStore();
  const items = actionsOf(button).map((action) => ({
    label: action.title,
    keyShortcut: action.keyShortcut,
    icon: false as const,
    callback: () => void executeMessageAction(action),
  }));
  actionDropdown.open(event.currentTarget, items, { dropright: true });
}

/** A row of the message bar: a double click or Enter acts, a right click or the menu key offers more. */
export const MessagesButtons = ({ buttons }: { readonly buttons: readonly MessageButton[] }) => (
  <div className="messages-buttons">
    {buttons.map((button) => {
      const { id, label, text, tooltip, severity = 0, progress } = button;
      const { icon, disabled } = lookOf(button);
      return (
        <button
          key={id}
          type="button"
          className={`severity-${severity} ${disabled ? 'resting' : ''}`}
          aria-label={label}
          onDoubleClick={() => runDefault(button)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            event.preventDefault(); // the rest of the key would press the button of a dialog that opens now
            runDefault(button);
          }}
          onContextMenu={(event) => showActions(event, button)}
        >
          {progress ? <span className="wheel" /> : <img src={`./scripts/assets/message-buttons/${icon}`} alt={label} />}
          {!progress && text}
          {tooltip && <Html className="tooltip" text={tooltip} />}
        </button>
      );
    })}
  </div>
);
