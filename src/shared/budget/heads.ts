/** The 24 heads that a yacht's budget is laid out in, and the way from a bank line's category to its head. */
import { CATEGORIES, type Category } from '#shared/categories';
import { indexBy } from '#shared/collections';
import { NOT_SPENDING, type SpendingCategory } from '#shared/spending';
import { isKeyOf, isOneOf } from '#shared/values';

/**
 * The const assertion keeps the exact names, from which Department is made; a name added here
 * widens that type.
 */
export const DEPARTMENTS = ['galley', 'interior', 'deck', 'engineering', 'bridge'] as const;

export type Department = (typeof DEPARTMENTS)[number];
/**
 * single is missing here, so no head can be given it; bucketOf returns it as the fallback.
 */
export type HeadBucket = 'planned' | 'reserve' | 'operational' | 'apa';
/** A company that is no yacht keeps all its lines in one bucket. */
export type Bucket = HeadBucket | 'single';
/**
 * phase also knows the method monthly, which no head gives to its new lines.
 */
export type HeadMethod = 'monthly_fixed' | 'annual_spread' | 'dated' | 'reserve' | 'driver' | 'pct_of_lines';
/**
 * Taken from HEADS, so a literal code that is not in the list does not compile where a HeadCode is
 * asked for.
 */
export type HeadCode = (typeof HEADS)[number]['head'];

/**
 * Code is a parameter because HeadCode is itself taken from HEADS: the function head keeps each
 * literal code, and elsewhere the default stands for any of them.
 */
export interface Head<Code = HeadCode> {
  readonly head: Code;
  readonly bucket: HeadBucket;
  readonly name: string;
  /** How a new line of this head is spread over the year. */
  readonly method: HeadMethod | null;
  /** The department that answers for it. */
  readonly dept: Department | null;
  /** Whether a charterer's advance may pay it. */
  readonly apa: boolean;
}

/**
 * The const on Code keeps a literal such as 'P01' in the type. With a plain string there, HeadCode
 * would be string and check nothing.
 */
function head<const Code>(
  code: Code,
  bucket: HeadBucket,
  name: string,
  method: HeadMethod | null,
  dept: Department | null,
  apa: boolean,
): Head<Code> {
  return { head: code, bucket, name, method, dept, apa };
}

/** A head's place in this list gives its new lines their order. */
export const HEADS = [
  head('P01', 'planned', 'Crew salaries & on-costs', 'monthly_fixed', null, false),
  head('P02', 'planned', 'Crew uniforms, training & crew travel', 'annual_spread', null, false),
  head('P03', 'planned', 'Insurance: H&M, P&I, crew', 'dated', null, false),
  head('P04', 'planned', 'Management & SPV administration', 'monthly_fixed', null, false),
  head('P05', 'planned', 'Flag, class, surveys, ISM/ISPS/MLC', 'dated', 'engineering', false),
  head('P06', 'planned', 'Berth contract (annual or winter)', 'dated', null, false),
  head('P07', 'planned', 'Comms & IT', 'monthly_fixed', 'bridge', false),
  head('P08', 'planned', 'Loan service', 'monthly_fixed', null, false),
  head('P09', 'planned', 'Routine maintenance', 'dated', 'engineering', false),
  head('P10', 'planned', 'Yard period', 'dated', 'engineering', false),
  head('P11', 'reserve', 'Refit & survey reserve (set aside)', 'reserve', null, false),
  head('P12', 'planned', 'Crew mess', 'driver', 'galley', false),
  head('O01', 'operational', 'Fuel & lubricants', 'driver', 'engineering', true),
  head('O02', 'operational', 'Transient berthing, port & agents', 'driver', null, true),
  head('O03', 'operational', 'Owner & guest provisions (food and bar)', 'driver', 'galley', true),
  head('O04', 'operational', 'Bar, wine & spirits', 'driver', 'interior', true),
  head('O05', 'operational', 'Crew food on trips & day-workers’ food', 'driver', 'galley', false),
  head('O06', 'operational', 'Interior stores & amenities', 'driver', 'interior', true),
  head('O07', 'operational', 'Deck stores, tenders & toys', 'annual_spread', 'deck', true),
  head('O08', 'operational', 'Unplanned repairs', 'pct_of_lines', 'engineering', false),
  head('O09', 'operational', 'Day-workers & crew charter extras', 'driver', null, false),
  head('O10', 'operational', 'Travel & sundries', 'annual_spread', null, true),
  head('O11', 'operational', 'Cash, not yet accounted', null, null, false),
  head('O12', 'apa', 'Charter costs paid from the APA', null, null, false),
] as const;

export const HEAD_CODES: readonly HeadCode[] = HEADS.map((entry) => entry.head);

/**
 * Follows the apa flag alone and not the bucket: O05 is operational without being here, and O12
 * has the bucket apa but the flag false.
 */
export const APA_HEADS: readonly HeadCode[] = HEADS.filter((entry) => entry.apa).map((entry) => entry.head);

/**
 * The key type is unknown so that headInfo can look up any value without a cast or a test first.
 */
const HEAD_BY_CODE = indexBy<Head, unknown>(HEADS, (entry) => entry.head);

export function headInfo(code: unknown): Head | null {
  // The code has to match exactly: p01 finds nothing, as does a missing code.
  return HEAD_BY_CODE.get(code) ?? null;
}

export function bucketOf(code: unknown, companyKind: string | null | undefined): Bucket {
  // A vessel gets the head's own bucket, such as reserve for P11. An unknown code such as X01
  // falls to single even there, and with another kind of company the code is not looked up at all.
  return companyKind === 'vessel' ? (headInfo(code)?.bucket ?? 'single') : 'single';
}

/** A line belongs to its own department, else to its head's. */
export function deptOfLine(line: { dept?: string | null; head?: string | null }): string | null {
  // O03 alone gives galley, and with the dept deck it gives deck. A line with neither a department
  // nor a known head gives null, as does a head that has no department.
  return line.dept || (headInfo(line.head)?.dept ?? null);
}

/** The budget leaves out what the charts leave out. */
export const NON_SPEND: readonly string[] = NOT_SPENDING;

/**
 * A name that is in no list is not non-spending, so false does not prove that the category is
 * known.
 */
export function isNonSpend(category: unknown): boolean {
  return isOneOf(category, NON_SPEND);
}

/**
 * The order of CATEGORIES is kept, and categoryOfHead relies on it for its first match.
 */
export const SPENDING_CATEGORIES: readonly Category[] = CATEGORIES.filter((category) => !isNonSpend(category));

type HeadsByCategory = Readonly<Partial<Record<string, HeadCode>>>;

/**
 * The satisfies clause at the end makes the compiler ask for a head for each spending category and
 * refuse other keys. Several categories may share a head, as three do with P04, so the way back in
 * categoryOfHead is not unique.
 */
export const CATEGORY_HEAD: HeadsByCategory = {
  'Payroll & crew': 'P01',
  'Agency & management': 'P04',
  'Professional services': 'P04',
  'Fuel & bunkering': 'O01',
  'Maintenance & repairs': 'P09',
  'Provisions & supplies': 'O03',
  'Berthing & port': 'O02',
  Insurance: 'P03',
  'Utilities & telecom': 'P07',
  'Subscriptions & software': 'P07',
  'Travel & transport': 'O10',
  'Food & dining': 'O03',
  'Shopping & retail': 'O10',
  'Taxes & duties': 'P05',
  'Banking fees': 'P04',
  'Cash & ATM': 'O11',
  Other: 'O10',
} satisfies Record<SpendingCategory, HeadCode>;

/** For a line carried over from a first budget: cash that was planned there is sundries, as O11 is never planned. */
export const BETA_HEAD: HeadsByCategory = { ...CATEGORY_HEAD, 'Cash & ATM': 'O10' };

export function headOfCategory(category: unknown): HeadCode | null {
  // isKeyOf comes first so that an inherited name such as constructor gives null. Non-spending and
  // unknown categories give null as well.
  return isKeyOf(category, CATEGORY_HEAD) ? (CATEGORY_HEAD[category] ?? null) : null;
}

/** The first category that leads to the head. Cash that is not yet accounted for has none. */
export function categoryOfHead(code: unknown): Category | null {
  // Without this line the search below would find Cash & ATM, which leads to O11.
  if (code === 'O11') return null;
  // P04 gives Agency & management, the first of its three. P02 gives null, as CATEGORY_HEAD leads
  // no category there.
  return SPENDING_CATEGORIES.find((category) => CATEGORY_HEAD[category] === code) ?? null;
}

interface OutsideCategory {
  source: 'cadrelane' | 'charter';
  name: string;
  /**
   * CATEGORY_HEAD may lead this category to another head than the row's: Crew Travel has Travel &
   * transport, which leads to O10, while its row says P02.
   */
  category: Category;
  /** It counts even where the category alone would lead to another. */
  head: HeadCode;
}

/** The expense categories of the back-office suite and of charter accounts. */
export const CADRELANE_CATEGORIES: readonly OutsideCategory[] = [
  { source: 'cadrelane', name: 'Crew Salaries', category: 'Payroll & crew', head: 'P01' },
  { source: 'cadrelane', name: 'Crew Travel', category: 'Travel & transport', head: 'P02' },
  { source: 'cadrelane', name: 'Crew Uniforms', category: 'Payroll & crew', head: 'P02' },
  { source: 'cadrelane', name: 'Crew Medical', category: 'Payroll & crew', head: 'P02' },
  { source: 'cadrelane', name: 'Crew Training', category: 'Payroll & crew', head: 'P02' },
  { source: 'cadrelane', name: 'Fuel', category: 'Fuel & bunkering', head: 'O01' },
  { source: 'cadrelane', name: 'Provisions', category: 'Provisions & supplies', head: 'O03' },
  { source: 'cadrelane', name: 'Port Dues', category: 'Berthing & port', head: 'O02' },
  { source: 'cadrelane', name: 'Marina', category: 'Berthing & port', head: 'O02' },
  { source: 'cadrelane', name: 'Engineering', category: 'Maintenance & repairs', head: 'P09' },
  { source: 'cadrelane', name: 'Deck & Hull', category: 'Maintenance & repairs', head: 'O07' },
  { source: 'cadrelane', name: 'Interior', category: 'Provisions & supplies', head: 'O06' },
  { source: 'cadrelane', name: 'Safety', category: 'Maintenance & repairs', head: 'P05' },
  { source: 'cadrelane', name: 'Insurance H&M', category: 'Insurance', head: 'P03' },
  { source: 'cadrelane', name: 'Insurance P&I', category: 'Insurance', head: 'P03' },
  { source: 'cadrelane', name: 'Registration', category: 'Taxes & duties', head: 'P05' },
  { source: 'cadrelane', name: 'Communications', category: 'Utilities & telecom', head: 'P07' },
  { source: 'cadrelane', name: 'Tenders', category: 'Maintenance & repairs', head: 'O07' },
  { source: 'cadrelane', name: 'Guest', category: 'Provisions & supplies', head: 'O03' },
  { source: 'cadrelane', name: 'Laundry', category: 'Provisions & supplies', head: 'O06' },
  { source: 'cadrelane', name: 'Professional', category: 'Professional services', head: 'P04' },
  { source: 'cadrelane', name: 'Banking', category: 'Banking fees', head: 'P04' },
  { source: 'cadrelane', name: 'Owner', category: 'Other', head: 'O10' },
  { source: 'cadrelane', name: 'Miscellaneous', category: 'Other', head: 'O10' },
  { source: 'charter', name: 'Watersports', category: 'Maintenance & repairs', head: 'O07' },
  { source: 'charter', name: 'Flowers & Decor', category: 'Provisions & supplies', head: 'O06' },
];

/**
 * head is null exactly when non_spend is true. The outside rows meet this with a fixed false and a
 * head that their type demands; for the ledger's own names headOfCategory and isNonSpend have to
 * agree.
 */
interface CategorySourceRow {
  source: 'category_list' | OutsideCategory['source'];
  name: string;
  category_list: Category;
  head: HeadCode | null;
  non_spend: boolean;
}

/** Every known name of a category: the ledger's own, then those of other systems. */
export const CATEGORY_SOURCES: readonly CategorySourceRow[] = [
  ...CATEGORIES.map((name) => ({
    source: 'category_list' as const,
    name,
    category_list: name,
    head: headOfCategory(name),
    non_spend: isNonSpend(name),
  })),
  ...CADRELANE_CATEGORIES.map(({ category, ...row }) => ({ ...row, category_list: category, non_spend: false })),
];
