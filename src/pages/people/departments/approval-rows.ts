/** Who decides orders and moves between budget lines, and up to what, in words. */
import { screenMoney0 } from '#pages/budget/words/money';
import { unique } from '#shared/collections';
import { RULE_DEFAULTS } from '#shared/company/rules';
import { record } from '#shared/values';

/**
 * Turns a company's approval rules into four fixed rows of wording, from head of department to
 * owner. The rules arrive untyped, so each limit is looked up on its own and falls back to its
 * default when it is not a finite number. Limits are compared and chosen as raw numbers and become
 * text at the very end.
 */
interface MatrixRow {
  who: string;
  orders: string;
  apa: string;
  moves: string;
}

type Limit = Exclude<keyof typeof RULE_DEFAULTS.matrix, 'hod_dept_minor'>;

/**
 * Whole percentages carry no decimal and others carry one: 1000 gives "10%" and 1250 gives
 * "12.5%".
 */
function pct(bp: number): string {
  return `${(bp / 100).toFixed(bp % 100 === 0 ? 0 : 1)}%`;
}

/** " (galley and interior €5,000)", or nothing when no department has a limit of its own. */
function departmentLimits(limits: unknown, currency: string): string {
  const own = Object.entries(record(limits)).flatMap(([dept, minor]) =>
    typeof minor === 'number' ? { dept, minor, money: screenMoney0(minor, currency) } : [],
  );
  const [first] = own;
  if (!first) return '';
  // When all the limits are equal, the first amount can speak for every department; otherwise each
  // department is listed with its own.
  if (unique(own.map(({ minor }) => minor)).length === 1) {
    return ` (${own.map(({ dept }) => dept).join(' and ')} ${first.money})`;
  }
  return ` (${own.map(({ dept, money }) => `${dept} ${money}`).join(', ')})`;
}

export function matrixRows(rules: unknown, currency = 'EUR'): MatrixRow[] {
  const matrix = record(record(rules).matrix);
  // `Number.isFinite` does not convert, so a limit stored as the string "5000" also gives way to
  // the default, while a stored 0 is kept.
  const limit = (key: Limit) => (Number.isFinite(matrix[key]) ? Number(matrix[key]) : RULE_DEFAULTS.matrix[key]);
  const money = (key: Limit) => screenMoney0(limit(key), currency);
  return [
    {
      who: 'Head of department',
      orders: `${money('hod_minor')}${departmentLimits(matrix.hod_dept_minor, currency)}, own department, within plan`,
      apa: `within the trip allowance: ${pct(limit('allowance_bp'))} of the APA`,
      moves: 'asks only',
    },
    {
      who: 'Captain',
      orders: `${money('captain_minor')}; over plan with a reason or a move`,
      apa: 'up to the APA left',
      moves: `up to ${money('move_captain_minor')} or ${pct(limit('move_captain_bp'))} of the line`,
    },
    {
      who: 'Manager',
      orders: `${money('manager_minor')}; a second approver above`,
      apa: 'any',
      moves: 'any; told of every over-plan approval',
    },
    { who: 'Owner', orders: 'any', apa: '—', moves: 'any; approves the budget' },
  ];
}
