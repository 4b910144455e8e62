/** A settlement is issued once, with its payslips, and paid by one transfer to the provider. */
import { documentRow } from '#core/documents/rows';
import { transferType } from '#core/payments/drafts';
import { periodBounds, periodLabel } from '#shared/payroll/periods';
import type { PayrollDraft, Payslip, Provider, Settlement } from '#shared/payroll/records';
import { joinPresent, plural } from '#shared/text';
import { parseJson, record, textOrNull } from '#shared/values';
import { issuePayslip } from '../payslips';
import { companyName, draftFor, issueDocument, openDocument } from '../payslips/documents';
import { assertPayable, slipsForSettlement } from '../payslips/store';
import { getProvider } from '../providers';
import { getSettlement } from './store';

function requireSettlement(mcId: number, id: number): Settlement {
  const settlement = getSettlement(mcId, id);
  if (!settlement) throw new Error('Settlement not found');
  return settlement;
}

/**
 * Issuing needs the provider's own record, so a missing one stops it here. Only `payeeOf` can fall
 * back on the statement.
 */
function providerOf(mcId: number, { providerId }: Settlement): Provider {
  const provider = getProvider(mcId, providerId);
  if (!provider) throw new Error('Provider not found');
  return provider;
}

type Payee = Pick<Provider, 'name' | 'address' | 'iban' | 'bic' | 'bankName' | 'intermediaryBic'>;

/**
 * Finds whom to pay: the provider as it stands now, so a changed IBAN counts even after issuing,
 * or else the vendor on the settlement's own document.
 */
function payeeOf(mcId: number, { providerId, providerName, documentId }: Settlement): Payee {
  const provider = getProvider(mcId, providerId);
  if (provider) return provider;
  // Its statement still names a payroll company that an earlier version has deleted.
  const statement = documentRow(documentId ?? 0);
  // `issueSettlement` hands over these vendor fields. The bank's name and the intermediary aren't
  // among them, so both stay null below, and a draft made from this never takes the intermediary's
  // route.
  const { name, address, iban, bic } = record(record(parseJson(statement?.parsed_json)).vendor);
  return {
    name: textOrNull(name) ?? providerName,
    address: textOrNull(address),
    iban: textOrNull(iban),
    bic: textOrNull(bic),
    bankName: null,
    intermediaryBic: null,
  };
}

/**
 * Issues the payslips first and the statement last, as the statement prints what `issuePayslip`
 * returned for each.
 */
export async function issueSettlement(mcId: number, id: number): Promise<Settlement> {
  const settlement = requireSettlement(mcId, id);
  // Calling this again is harmless: whatever is past `computed` is returned as it is, and nothing
  // is issued twice.
  if (settlement.status !== 'computed') return settlement;
  const provider = providerOf(mcId, settlement);
  const covered = slipsForSettlement(mcId, id);
  // All payslips are checked before the first is issued, so that one which fails doesn't leave the
  // others half done.
  covered.forEach(assertPayable);
  const payslips: Payslip[] = [];
  for (const payslip of covered) payslips.push(await issuePayslip(mcId, payslip.id));

  const { period, employees, payroll, fees, total } = settlement;
  const { name, address, country: countryCode, vatNumber: vatId, iban, bic } = provider;
  const employerName = companyName(mcId);
  await issueDocument(mcId, {
    kind: 'settlement',
    of: settlement,
    printed: { settlement: { ...settlement, provider, payslips, employerName } },
    employerName,
    vendor: { name, address, countryCode, vatId, iban, bic },
    issueDate: periodBounds(period).end,
    total,
    payroll: { settlementId: id, period, employees, payroll, fees },
  });
  // Read again, since `settlement` still holds what was stored before issuing.
  return requireSettlement(mcId, id);
}

/**
 * Drafts one transfer of the settlement's total. It needs an issued statement and an IBAN, and
 * throws without either.
 */
export function settlementPayDraft(mcId: number, id: number): PayrollDraft {
  const settlement = requireSettlement(mcId, id);
  const { status, period, employees, ref, total } = settlement;
  if (status === 'computed') throw new Error('Issue the settlement statement before paying it');
  const { name, iban, bic, bankName, address, intermediaryBic } = payeeOf(mcId, settlement);
  if (!iban) throw new Error(`Add ${name}’s IBAN on the provider first`);
  const words = joinPresent([`Payroll ${periodLabel(period)}`, plural(employees, 'employee'), ref], ' — ');
  // An intermediary's BIC goes at the end of the reference, as in "words /INT/BIC", and makes the
  // transfer `swift` whatever the currency. Otherwise `transferType` chooses by currency, IBAN and
  // BIC.
  return draftFor(mcId, 'settlement', settlement, joinPresent([words, intermediaryBic], ' /INT/'), {
    type: intermediaryBic ? 'swift' : transferType(settlement.currency, { iban, bic }),
    amount: total,
    beneficiaryName: name,
    beneficiaryIban: iban,
    beneficiaryBic: bic,
    beneficiaryBank: bankName,
    beneficiaryAddress: address,
    settlementId: id,
  });
}

/**
 * A settlement that isn't found is left to `openDocument`, along with the message to show.
 */
export function openSettlement(mcId: number, id: number): Promise<void> {
  return openDocument(getSettlement(mcId, id), 'Issue the settlement first');
}
