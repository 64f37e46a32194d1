import { specializationCodes } from '../cs/care.ts';

interface Dependency {
  /** One of these must have been performed on the same day. */
  readonly needs: readonly string[];
  /** The specialisation that reports it alone. */
  readonly exempt?: string;
}

export const vvDependency: Readonly<Record<string, Dependency>> = {
  65: { needs: ['61', '62', '63'] },
  66: { needs: ['60'], exempt: specializationCodes.radiologia },
};
