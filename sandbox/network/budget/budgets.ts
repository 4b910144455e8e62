/** The companies' budgets as the service holds them: in their logs, and beside those what no device keeps. */
import type { FiscalYear } from '#shared/budget/engine/calendar';
import { isoOf, yearBounds } from '#shared/budget/engine/calendar';
import type { ApprovalStamp, Proposal } from '#shared/budget/plan/facts';
import type {
  BudgetKind,
  LineBody,
  LineRow,
  PeriodBody,
  PeriodRow,
  PlanBody,
  PlanRow,
  Row,
  Stamp,
  VersionBody,
} from '#shared/budget/plan/records';
import type { Changes, MoneyItem, ReportInput } from '#shared/budget/report/records';
import type { StoredRules } from '#shared/budget/rules/approvals';
import { getOrCreate } from '#shared/collections';
import { kindOfCompanyType } from '#shared/company-kind';
import { compareText } from '#shared/text';
import { recordOrNull } from '#shared/values';
import { dayOf, HOME_ZONE } from '#shared/zones';
import { hashHex } from '../crypto';
import { stateOf } from '../log/format';
import type { Network } from '../network';
import { refuse } from '../refusals';
import type { BankLine } from './bank-lines';

export const CODES = {
  wrongStep: 2871,
  moneyIsFixed: 2872,
  reasonMissing: 2873,
  ownMove: 2874,
  notYours: 2875,
  ownerOnly: 2876,
  changedSinceSeen: 2877,
  notFound: 2878,
  invalid: 2889,
};

export interface Year {
  companyUid: string;
  plan: PlanRow;
  lines: LineRow[];
}

/** A member of the company. */
export interface Actor {
  uid: string;
  name: string;
  role: string;
}

export interface Comment {
  id: string;
  line: string;
  by: string;
  name: string;
  role: string;
  text: string;
  at: string;
}

/** What the service remembers of one plan beyond its entries. */
interface History {
  proposals: Proposal[];
  /** By version. `lines` are the bodies as they then stood, by which later changes are explained. */
  versions: Map<number, { stamp: ApprovalStamp | null; changes: Changes | null; lines: LineRow[] }>;
  comments: Comment[];
}

/** Given a year with its bank lines, bills and cash, answers its whole money. */
type MoneySource = (input: ReportInput, companyUid: string) => MoneyItem[];

/** The id that the devices derive for the same thing. */
export function derivedId(kind: string, companyUid: string, ...parts: (string | number)[]): string {
  return `qz:rec:${hashHex([kind, `qz:entity:${companyUid}`, ...parts].join('|'))}`;
}

export function daysOf({ fiscal_year, start_month }: FiscalYear): { from: string; to: string } {
  const { start, end } = yearBounds(fiscal_year, start_month);
  return { from: isoOf(start), to: isoOf(end) };
}

export function lineIn({ lines }: Year, id: unknown): LineRow {
  return lines.find(({ qzid }) => qzid === id) ?? refuse(404, CODES.notFound, 'That line is not in this budget.');
}

export function requiredReason(value: unknown): string {
  return (typeof value === 'string' && value.trim()) || refuse(422, CODES.reasonMissing, 'Write a reason first.');
}

export function requireStatus({ plan }: Year, ...allowed: PlanBody['status'][]): void {
  if (!allowed.includes(plan.body.status)) refuse(409, CODES.wrongStep, `The budget is ${plan.body.status}.`);
}

export class Budgets {
  readonly network: Network;
  /** Other families add the money that they hold. */
  readonly moneySources: MoneySource[] = [];
  /** By company and year, with all that it was read from. */
  readonly moneyRead = new Map<string, { readFrom: string; money: MoneyItem[] }>();
  /** By company, with the end of the log as it was. */
  readonly linesRead = new Map<string, { hash: string; lines: readonly BankLine[] }>();
  /** By company uid, for a yacht that is away from home. */
  readonly timeZones: Map<string, string>;
  readonly #histories: Map<string, History>;

  constructor(network: Network) {
    this.network = network;
    this.timeZones = network.keep('budget.time-zones', () => new Map());
    this.#histories = network.keep('budget.histories', () => new Map());
  }

  /** Where the companies are at home, whatever this computer's own zone. */
  today(): string {
    return dayOf(this.network.nowIso(), HOME_ZONE);
  }

  timeZoneOf(companyUid: string): string {
    return this.timeZones.get(companyUid) ?? HOME_ZONE;
  }

  kindOf(companyUid: string): BudgetKind {
    return kindOfCompanyType(this.network.directory.company(companyUid).type) ?? 'shore';
  }

  rulesOf(companyUid: string): StoredRules {
    return recordOrNull(this.network.directory.company(companyUid).rules?.budget);
  }

  actor(companyUid: string, personUid: string): Actor {
    const { directory } = this.network;
    const { role } = directory.membership(personUid, companyUid);
    return { uid: personUid, name: directory.person(personUid).name, role };
  }

  stamp({ uid, name }: Actor): Stamp & { by: string; by_label: string } {
    return { by: `qz:person:${uid}`, by_label: name, at: this.network.nowIso().replace(/\.\d+Z$/, 'Z') };
  }

  /** The live records of a type, in the order in which they were first written. */
  rows<Body>(companyUid: string, type: string): Row<Body>[] {
    const { log } = this.network;
    return [...log.states(companyUid, type)].map(([qzid, body]) => ({
      qzid,
      rev: log.current(companyUid, qzid)?.rev ?? 0,
      body: body as Body,
    }));
  }

  /** One live record, if it is of that type. */
  row<Body>(companyUid: string, type: string, qzid: string): Row<Body> | null {
    const entry = this.network.log.current(companyUid, qzid);
    return entry?.type === type && entry.op !== 'delete'
      ? { qzid, rev: entry.rev, body: stateOf(entry) as Body }
      : null;
  }

  write(companyUid: string, type: string, object: string, body: object, by: Actor | null = null): void {
    this.network.log.write(companyUid, { type, object, state: { ...body }, personUid: by?.uid });
  }

  /** The years that have a plan of the second format, the earliest first. */
  years(companyUid: string): Year[] {
    const lines = Map.groupBy(this.rows<LineBody>(companyUid, 'rec.budget_line'), ({ body }) => body.plan);
    return this.rows<PlanBody>(companyUid, 'rec.budget')
      .filter(({ body }) => body.v === 2)
      .sort((one, other) => one.body.fiscal_year - other.body.fiscal_year)
      .map((plan) => ({ companyUid, plan, lines: lines.get(plan.qzid) ?? [] }));
  }

  findYear(companyUid: string, fiscalYear: number): Year | null {
    return this.years(companyUid).find(({ plan }) => plan.body.fiscal_year === fiscalYear) ?? null;
  }

  year(companyUid: string, fiscalYear: number): Year {
    return this.findYear(companyUid, fiscalYear) ?? refuse(404, CODES.notFound, 'This year has no budget.');
  }

  changePlan({ companyUid, plan }: Year, changes: Partial<PlanBody>, by: Actor): void {
    this.write(companyUid, 'rec.budget', plan.qzid, { ...plan.body, ...changes }, by);
  }

  versionsOf({ companyUid, plan }: Year): Row<VersionBody>[] {
    return this.rows<VersionBody>(companyUid, 'rec.budget_version')
      .filter(({ body }) => body.plan === plan.qzid)
      .sort((one, other) => one.body.version - other.body.version);
  }

  periodsOf(companyUid: string): PeriodRow[] {
    return this.rows<PeriodBody>(companyUid, 'rec.period').sort((one, other) =>
      compareText(one.body.starts_on, other.body.starts_on),
    );
  }

  historyOf({ plan }: Year): History {
    return getOrCreate(this.#histories, plan.qzid, () => ({ proposals: [], versions: new Map(), comments: [] }));
  }
}
