import { cleanUpLekarName } from 'shared/cleverData';
import { specializationLabels } from 'shared/cs/care';
import { escapeHtml } from 'shared/escape-html';
import type { Identity } from 'shared/md';
import { globalState } from '#libs/store';
import { selGetIdentity } from '#reducers/current-user';

const DEFAULT_COLOUR = '#6bab1b';

/** How an identity is shown: the two short lines of its mark, and all that is known of it. */
export interface IdentityDisplay {
  readonly line1: string;
  readonly line2: string;
}
export interface KnownIdentityDisplay extends IdentityDisplay {
  readonly name: string;
  /** Codes of the person and of the provider, joined by "@". */
  readonly code: string;
  readonly type: string;
  readonly background: string;
  /** HTML. */
  readonly tooltip: string;
  readonly printLabel: string;
  readonly specialization: string;
  readonly pzs: { readonly street: string; readonly city: string; readonly tel: string };
}

function describeForeign(identityCode: string, name: string): IdentityDisplay {
  const [code = '', provider] = identityCode.split('@');
  const clean = cleanUpLekarName(name);
  return provider ? { line1: `${clean}-${provider.slice(-3)}`, line2: code.slice(-3) } : { line1: clean || code, line2: code };
}

export function describeIdentity({ info }: Identity, givenName = ''): KnownIdentityDisplay {
  const { code, type = '', pzs } = info;
  const name = info.name || givenName;
  const specializationCode = code.slice(-3);
  const specialization = specializationLabels[specializationCode] ?? specializationCode;
  const printLabel = `${name} [${code}]`;
  return {
    name,
    type,
    code: `${code}@${pzs.code}`,
    line1: info.identityLabelLine1 || `${cleanUpLekarName(name)}-${pzs.code.slice(-3)}`,
    line2: info.identityLabelLine2 || specializationCode,
    background: info.identityLabelBgcolor || DEFAULT_COLOUR,
    tooltip: [printLabel, specialization, `PZS: ${pzs.code}`, `IČO: ${pzs.ico}`].map(escapeHtml).join('</br>'),
    printLabel,
    specialization,
    pzs: { street: pzs.street ?? '', city: pzs.city ?? '', tel: pzs.tel ?? '' },
  };
}

/** The same by the identity's code. Of someone else's only the two lines are known, and these only with his name. */
export function getIdentityInfo(identityCode: string, name?: string): KnownIdentityDisplay | IdentityDisplay | false {
  const identity = selGetIdentity(globalState(), identityCode);
  if (identity) return describeIdentity(identity, name);
  return name ? describeForeign(identityCode, name) : false;
}
