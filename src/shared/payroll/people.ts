/** Whose contract it is, going by what it says. */
import { addDays, localDay } from '../days';
import { compactIban } from '../iban';
import { isOnePerson, mayBeOnePerson } from '../person-names';
import { periodBounds } from './periods';
import type { Contract, ContractStatus, Employee, Payslip } from './records';

type Term = Pick<Contract, 'employeeId' | 'employeeName' | 'startDate' | 'endDate'>;
type SignedTerm = Term & Pick<Contract, 'status'>;

/** By their profile, under which a contract may name them otherwise, or by name where they have two. */
function isOfSamePerson(one: Term, other: Term): boolean {
  const isSameProfile = one.employeeId !== null && one.employeeId === other.employeeId;
  return isSameProfile || isOnePerson(one.employeeName, other.employeeName);
}

function haveSameDays(one: Term, other: Term): boolean {
  const begins = (each: Term, before: Term) => !before.endDate || each.startDate <= before.endDate;
  return begins(one, other) && begins(other, one);
}

/** Whether two contracts pay one person for some of the same days. */
export function areForSameDays(one: Term, other: Term): boolean {
  return isOfSamePerson(one, other) && haveSameDays(one, other);
}

/** A contract whose last day has passed is over, though nobody has ended it. */
export function contractStatus(
  { status, endDate }: Pick<Contract, 'status' | 'endDate'>,
  today = localDay(),
): ContractStatus {
  return status === 'active' && endDate && endDate < today ? 'ended' : status;
}

/** Whether the person's next contract begins on the day after this one's last. */
export function isRenewed(term: Term, contracts: readonly SignedTerm[]): boolean {
  const next = term.endDate && addDays(term.endDate, 1);
  return contracts.some((each) => each.startDate === next && each.status !== 'draft' && isOfSamePerson(each, term));
}

/** The contract, after those that were renewed up to it. */
export function renewedTo<Signed extends SignedTerm>(term: Signed, contracts: readonly Signed[]): Signed[] {
  const before = contracts.find(
    (each) => each.startDate < term.startDate && each.status !== 'draft' && isRenewed(each, [term]),
  );
  return before ? [...renewedTo(before, contracts), term] : [term];
}

/**
 * Whether two payslips of a month do. One that is issued keeps its days when its contract is ended later. Where 30 count as a
 * month, two halves of July have 31.
 */
export function payForSameDays(one: Payslip, other: Payslip): boolean {
  const most = Math.max(one.daysInPeriod, other.daysInPeriod, periodBounds(one.period).days);
  return isOfSamePerson(one, other) && (haveSameDays(one, other) || one.daysWorked + other.daysWorked > most);
}

/**
 * Whom a contract is for: by account, else by name, the one who was there first. Of those who share an account, the one of that name.
 * Somebody else may be paid to it under another name, which only a person can tell from the same one's.
 */
export function employeeNamed(employees: readonly Employee[], name: string, iban: string | null): Employee | undefined {
  const account = compactIban(iban);
  const inOrder = employees.toSorted((one, other) => one.id - other.id);
  const isNamed = ({ fullName }: Employee) => isOnePerson(fullName, name);
  const sharing = inOrder.filter((each) => account && each.iban === account);
  return (
    sharing.find(isNamed) ??
    sharing.find(({ fullName }) => mayBeOnePerson(fullName, name)) ??
    inOrder.find(isNamed) ??
    sharing[0]
  );
}
