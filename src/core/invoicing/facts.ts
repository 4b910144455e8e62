/** Who looks at a company's invoices, what they may do there, and when and where that is. */
import { timeZoneOf } from '#core/budget/network/client';
import { periodsOf } from '#core/budget/store';
import { type AccessRecord, accessOf } from '#core/identity/access';
import { loadSession } from '#core/identity/session-store';
import { peopleOf } from '#core/provisioning/members';
import { nowIso } from '#shared/clock';
import { kindOfCompanyType } from '#shared/company-kind';
import type { InvoiceCharter, InvoiceFacts, InvoiceList, InvoiceRights } from '#shared/invoicing/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { record, textOrNull } from '#shared/values';
import { companyOf, journal } from './kept';

/** On a yacht the manager issues the invoices, and the captain reads them. */
export function rightsOf(access: AccessRecord | null): InvoiceRights {
  const has = (ability: string) => access?.abilities.includes(ability) ?? false;
  const writes = access?.via !== 'godmode' && access?.state === 'active';
  const issues = writes && access.role !== 'captain' && has('payments.request');
  return {
    issue: issues,
    read: has('payments.request') || has('sales.read'),
    record: writes && has('payments.approve'),
    cancel: writes && (has('payments.approve') || has('people.admin')),
    topup: issues && has('sales.read'),
  };
}

/** The first member in this role who has a name. */
export function nameOfFirst(primary: number, wanted: 'owner' | 'manager'): string | null {
  return (
    peopleOf(primary)
      .values()
      .find(({ role, name }) => role === wanted && name)?.name ?? null
  );
}

function chartersOf(primary: number): Record<string, InvoiceCharter> {
  const byName = new Map<string, InvoiceCharter>();
  const byNumber = new Map<string, InvoiceCharter>();
  for (const { qzid, body } of periodsOf(primary)) {
    if (body.kind !== 'charter') continue;
    const { starts_on, ends_on } = body;
    const name = textOrNull(body.name);
    const charter = { name, starts_on, ends_on, period: qzid };
    const number = textOrNull(record(record(body).source).charter_no);
    if (number) byNumber.set(number, charter);
    if (name && !byName.has(name)) byName.set(name, charter);
  }
  // A colleague may give a charter any name, and the bridge refuses a record with this one.
  return Object.fromEntries([...byName, ...byNumber].filter(([key]) => key !== '__proto__'));
}

export function factsOf(primary: number, list: InvoiceList | null): InvoiceFacts {
  const access = accessOf(primary);
  const uid = companyOf(primary)?.uid;
  const [now, tz] = [nowIso(), timeZoneOf(primary)];
  const can = rightsOf(access);
  return {
    company: access?.companyName || 'This company',
    kind: list?.kind ?? (kindOfCompanyType(access?.companyType) === 'vessel' ? 'vessel' : 'shore'),
    tz,
    today: localDay(now, tz),
    now,
    me: loadSession()?.person.name ?? null,
    role: access?.role ?? null,
    can,
    issuer: nameOfFirst(primary, 'manager'),
    journal: uid && can.read ? journal(uid) : [],
    charters: chartersOf(primary),
  };
}
