/** What the contract form says of a reading, and of the terms as they stand. */
import type { Tone } from '#pages/kit/tone';
import type { Employee, Provider, RulePackInfo } from '#shared/payroll/records';
import { joinPresent } from '#shared/text';
import { type ChipWords, isUnverified } from '../panel/model';

const SURE = 0.85;
const DOUBTFUL = 0.5;

function percent(confidence: number): string {
  return `${Math.round(confidence * 100)}%`;
}

export function confMark(confidence: number | undefined): ChipWords | null {
  if (confidence === undefined) return null;
  const text = percent(confidence);
  if (confidence >= SURE) return { text, tone: 'neutral', title: 'Reader confidence' };
  const title = 'Reader confidence — check this field against the contract';
  return { text, tone: confidence >= DOUBTFUL ? 'warn' : 'bad', title };
}

export function overallMark(confidence: number): ChipWords {
  return { text: `Reader confidence ${percent(confidence)}`, tone: confidence >= SURE ? 'ok' : 'warn' };
}

export function employeeChoice({ fullName, iban }: Employee): string {
  return joinPresent([fullName, iban && `${iban.slice(0, 8)}…`]);
}

/** The payroll company that a contract names as the employer, going by its letters alone. */
export function providerNamed(providers: readonly Provider[], employer = ''): Provider | undefined {
  const letters = (name: string) => name.toLowerCase().replace(/[^a-z]/g, '');
  const wanted = letters(employer);
  return wanted ? providers.find(({ name }) => letters(name) === wanted) : undefined;
}

export interface GateTerms {
  employeeName: string;
  monthlyAmount: number;
  startDate: string;
  employeeIban: string;
  pack: RulePackInfo | undefined;
  provider: Pick<Provider, 'name' | 'iban'> | undefined;
}

export interface GateLine {
  tone: Tone;
  text: string;
  /** The line comes with the way to the rule packs. */
  leadsToPacks?: boolean;
}

/** Only a guide: the checks that bind are the core's. */
export function gateOf(terms: GateTerms): { lines: GateLine[]; mayActivate: boolean } {
  const { pack, provider } = terms;
  const missing = joinPresent(
    [
      !terms.employeeName.trim() && 'full name',
      terms.monthlyAmount <= 0 && 'monthly amount',
      !terms.startDate && 'start date',
      !pack && 'rule pack',
    ],
    ', ',
  );
  const lines: GateLine[] = [];
  if (missing) lines.push({ tone: 'bad', text: `To activate, fill in: ${missing}.` });
  if (pack && isUnverified(pack)) {
    const text = `“${pack.title}” is unverified — the pay run will block this contract until a named person records its rates.`;
    lines.push({ tone: 'bad', text, leadsToPacks: true });
  }
  if (!provider && !terms.employeeIban.trim()) {
    lines.push({ tone: 'warn', text: 'No IBAN — payslips can be issued, but Pay cannot draft the transfer.' });
  }
  if (provider && !provider.iban) {
    const text = `${provider.name} has no IBAN — the consolidated settlement cannot be paid until it is added.`;
    lines.push({ tone: 'warn', text });
  }
  if (pack && lines.length === 0) {
    const via = provider ? `, settled via ${provider.name}` : '';
    lines.push({ tone: 'ok', text: `Ready — payslips compute with ${pack.title} ${pack.version}${via}.` });
  }
  return { lines, mayActivate: !missing };
}
