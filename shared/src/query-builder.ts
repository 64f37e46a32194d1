// What the page `query-builder.html` is given and answers. Reports, grids and settings of prints ask with it for a filter.

export type RuleOperator = 'equal' | 'in' | 'between';

/** One thing that can be asked for. All that the user fills in must hold. */
export interface QueryFilter {
  readonly id: string;
  readonly label: string;
  readonly type?: 'string' | 'integer' | 'double' | 'date' | undefined;
  /** The first one counts; without any, "equal". */
  readonly operators?: readonly RuleOperator[];
  /** What can be chosen. Without it the user writes. */
  readonly values?: readonly { readonly id: string | number; readonly label: string }[] | undefined;
  /** It may be left out. */
  readonly allowEmpty?: boolean;
}

/** Of "in" and "between" the value is a list. Dates are written "YYYY-MM-DD". */
export interface QueryRule {
  readonly id: string;
  readonly field: string;
  readonly operator: RuleOperator;
  readonly type?: QueryFilter['type'];
  readonly value?: unknown;
}

export interface QueryRules {
  readonly condition: 'AND';
  readonly rules: readonly QueryRule[];
}

/** Definitions list their rules; what was built holds them. */
export const listRules = (rules: QueryBuilderConfig['rules'] = []): readonly QueryRule[] => ('rules' in rules ? rules.rules : rules);

export interface QueryBuilderConfig {
  readonly title?: string;
  readonly filters: readonly QueryFilter[];
  /** What it begins with. */
  readonly rules?: readonly QueryRule[] | QueryRules | undefined;
  /** What the user can go back to. */
  readonly defaultRules?: QueryBuilderConfig['rules'];
  /** A stored query of another version is not taken up again. */
  readonly version?: number | string;
}

export interface BuiltQuery {
  readonly rules: QueryRules;
  /** The rules to be read. It comes out of a page: nobody may run it. */
  readonly sql: { readonly sql: string };
  readonly version?: number | string;
}

/** The functions that the page offers once it is loaded. */
export interface QueryBuilderPage {
  initQueryBuilder(config: QueryBuilderConfig): void;
  /** Nothing while something is missing or can't be read: the user then sees what. */
  getQueryBuilderValue(): BuiltQuery | undefined;
}
