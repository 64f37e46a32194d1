/** Of a user what tells whether he sets up more than his own account. */
export interface SettingUser {
  readonly identities: Readonly<Record<string, { readonly roles: readonly string[] }>>;
  /** Identities of colleagues with whom he works. */
  readonly inGroup?: readonly string[];
}

/** Only the administrator changes the settings of an identity. */
export const mayChangeIdentity = ({ roles }: { readonly roles: readonly string[] }): boolean => roles.includes('admin');

/**
 * Whoever works alone sets up his identities and care providers himself. In a group only its administrators do: a doctor's nurse
 * must not change who the invoices come from.
 */
export const maySetPractice = ({ identities, inGroup = [] }: SettingUser): boolean =>
  inGroup.length === 0 || Object.values(identities).some(mayChangeIdentity);
