/**
 * The signed summary of a document. The public verification page reads these keys, in this order. Texts are cut so that
 * the QR code stays small enough to scan; a key whose value is undefined is left out of the JSON.
 */
import { currenciesOf } from '#core/vat/summary/compute';
import { partyName } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { isOneOf, text } from '#shared/values';
import { distinctCompanyName } from '../fingerprint';
import type {
  DocType,
  PrintedPayslip,
  PrintedSettlement,
  StatementData,
  StatementMeta,
  StatementRequest,
  StatementTransaction,
} from '../records';
import { externalRows, flowOf, statementRows } from '../rows';
import type { PrintedTaxPack } from '../tax-pack/records';
import { sealedFigures } from '../vat-return';
import {
  absoluteAmount,
  balanceOf,
  byCurrency,
  currencyOf,
  isCompany,
  issuerName,
  sealedAmount,
  sealedSum,
  withoutSpaces,
} from '../vocabulary';

const WITH_TOTALS: readonly DocType[] = ['bank', 'company_statement'];
/**
 * For these kinds the account count is sealed as 0, even if the request has accounts.
 */
const WITHOUT_ACCOUNTS: readonly DocType[] = ['vat', 'vat_return'];
/**
 * A VAT statement is not listed, because its count is that of its invoices and is settled before
 * this list is read.
 */
const WITHOUT_TRANSACTIONS: readonly DocType[] = ['account_certificate', 'account_card', 'vat_return'];
const OF_ONE_BANK: readonly DocType[] = ['bank', 'account_certificate', 'account_card', 'payment_confirmation'];

/**
 * The length is in UTF-16 units, as slice counts them. An empty result stays an empty string, so
 * the key remains in the JSON.
 */
function cut(value: unknown, max: number): string {
  return text(value).slice(0, max);
}

/**
 * Turns an empty text into undefined, which drops the key from the JSON and shortens the QR code.
 */
function cutIfPresent(value: unknown, max: number): string | undefined {
  return cut(value, max) || undefined;
}

/** A company's are those of its own line by bank, with which the reader compares them. */
function currencyTotals(request: StatementRequest, data: StatementData) {
  // Other statements wrap each transaction in an object, so that both branches give rows of the
  // shape that byCurrency and flowOf read.
  const counted = isCompany(request)
    ? externalRows(statementRows(request, data))
    : request.transactions.map((txn) => ({ txn }));
  return byCurrency(counted, ({ txn }) => currencyOf(txn)).map(([c, rows]) => {
    const flow = flowOf(rows);
    return { c, i: sealedAmount(flow.in, c), o: sealedAmount(flow.out, c) };
  });
}

/** Without the currencies whose balance the page leaves open. */
function currencyBalances({ accounts }: StatementRequest) {
  return byCurrency(accounts ?? [], currencyOf).flatMap(([c, held]) => {
    const balance = balanceOf(held);
    // Only null is left out. A balance of 0 is known, and is sealed.
    return balance === null ? [] : [{ c, b: sealedAmount(balance, c) }];
  });
}

/**
 * Number and IBAN lose their spacing and the BIC is put in capitals, so one account gives the same
 * signed text however it was typed.
 */
function accountsSigned({ accounts }: StatementRequest) {
  return (accounts ?? []).map((account) => ({
    n: withoutSpaces(account.number),
    ib: compactIban(account.iban),
    bic: text(account.bic).toUpperCase(),
    c: text(account.currency),
  }));
}

/**
 * Countries are filtered after sealing, so the test is on the very figures that would be signed. A
 * row goes only if all three are 0; a negative amount from a credit note keeps it.
 */
function vatByCountrySigned({ vat }: StatementData) {
  return (vat?.summary.byCountry ?? [])
    .map(({ country, output, input }) => ({
      c: country,
      o: sealedSum(output.totalTax, currenciesOf(output.buckets)),
      i: sealedSum(input.totalTax, currenciesOf(input.buckets)),
      cl: sealedSum(input.claimable, currenciesOf(input.buckets)),
    }))
    .filter((row) => row.o !== 0 || row.i !== 0 || row.cl !== 0);
}

/** How many documents a VAT statement stands on. */
export function vatInvoiceCount({ vat }: StatementData): number {
  return vat ? vat.summary.output.invoiceCount + vat.summary.input.invoiceCount : 0;
}

function transactionCount(request: StatementRequest, data: StatementData): number {
  // Must come first: a VAT statement is counted by its invoices, output and input together, and
  // not by the transactions of the request.
  if (request.docType === 'vat') return vatInvoiceCount(data);
  return isOneOf(request.docType, WITHOUT_TRANSACTIONS) ? 0 : request.transactions.length;
}

/** The net is the one that is printed: output less what is deductible, as the company's own returns have it. */
function vatKeys(data: StatementData) {
  // Without positions the sum is 0 and the list of currencies is empty, so the keys are still
  // there.
  const positions = data.vat?.positions ?? [];
  const net = sumBy(positions, ({ netDue }) => netDue);
  return { doc: 'vat', vat: vatByCountrySigned(data), vnet: sealedSum(net, positions.map(currencyOf)) };
}

/**
 * Address and accounts are written even when empty; the company name and the identifiers below
 * drop out when they are.
 */
function certificateKeys(request: StatementRequest) {
  const holder = request.accountHolder;
  return {
    doc: 'cert',
    addr: cut(holder?.address, 160),
    ac: accountsSigned(request),
    co: cutIfPresent(distinctCompanyName(holder), 80),
    reg: cutIfPresent(holder?.registrationNumber, 40),
    vatno: cutIfPresent(holder?.vatNumber, 40),
    cid: cutIfPresent(holder?.customerId, 40),
    uid: cutIfPresent(holder?.tolvikUid, 40),
  };
}

/**
 * The amounts are sealed without a currency argument, so the currency goes along as a key of its
 * own.
 */
function payslipKeys(payslip: PrintedPayslip) {
  return {
    doc: 'payslip',
    emp: cut(payslip.employeeName, 80),
    per: payslip.period,
    pack: `${payslip.rulePack}@${payslip.ruleVersion}`,
    gross: sealedAmount(payslip.gross),
    net: sealedAmount(payslip.net),
    cost: sealedAmount(payslip.employerCost),
    ccy: payslip.currency,
  };
}

function settlementKeys(settlement: PrintedSettlement) {
  return {
    doc: 'settle',
    prov: cut(settlement.providerName, 80),
    per: settlement.period,
    n: settlement.employees,
    pr: sealedAmount(settlement.payroll),
    fee: sealedAmount(settlement.fees),
    total: sealedAmount(settlement.total),
    ccy: settlement.currency,
  };
}

/**
 * The tax on both sides comes from the rate buckets' currencies, but the claimable sum from those
 * of the positions, which can include a currency that no bucket has. The register and the missing
 * papers are sealed as counts only.
 */
function taxPackKeys(pack: PrintedTaxPack) {
  const { output, input, claimable, positions } = pack.vat;
  return {
    doc: 'taxpack',
    ctry: pack.country,
    out: sealedSum(output.tax, currenciesOf(output.byRate)),
    inp: sealedSum(input.tax, currenciesOf(input.byRate)),
    cl: sealedSum(claimable, positions.map(currencyOf)),
    inv: pack.register.length,
    miss: pack.missing.length,
    pr: sealedAmount(pack.payroll.gross),
  };
}

/**
 * The amount has no sign, so `dir` is what tells money in from money out. An empty reference gives
 * way to the narrative.
 */
function paymentKeys(txn: StatementTransaction) {
  const pay = {
    amt: sealedAmount(absoluteAmount(txn), txn.currency),
    ccy: txn.currency,
    dt: text(txn.date),
    dir: txn.direction,
    party: cut(partyName(txn), 80),
    acct: cut(txn.partnerAccount, 40),
    ref: cut(txn.reference || txn.narrative, 80),
    br: cut(txn.bankReference, 60),
    st: cut(txn.state, 24),
  };
  // The keys are nested under `pay` because `ref` occurs here as well. Spread flat into the
  // payload, it would replace the reference of the document itself.
  return { doc: 'pay', pay };
}

/** The keys of the document's own kind. A bank statement has none. */
function documentKeys(request: StatementRequest, data: StatementData): object | null | undefined {
  const { cashBook, payslip, settlement, taxPack } = request;
  // A confirmation is about the first transaction. With an empty list this is undefined, and no
  // payment keys are added.
  const [payment] = request.transactions;
  switch (request.docType) {
    case 'vat':
      return vatKeys(data);
    case 'company_statement':
      return { doc: 'co', bk: cut(request.banks?.join(' · '), 120) };
    case 'vat_return':
      // Without a worksheet the result is undefined, and the payload then has only its common
      // keys.
      return data.vatReturn && { doc: 'vatret', ...sealedFigures(data.vatReturn) };
    case 'account_certificate':
    case 'account_card':
      return certificateKeys(request);
    case 'payslip':
      return payslip && payslipKeys(payslip);
    case 'payroll_settlement':
      return settlement && settlementKeys(settlement);
    case 'tax_pack':
      return taxPack && taxPackKeys(taxPack);
    case 'payment_confirmation':
      return payment && paymentKeys(payment);
    default:
      // A bank statement ends up here, as does a request without a docType. The cash book is what
      // marks a cash statement.
      if (!cashBook) return null;
      return {
        doc: 'cash',
        box: cut(cashBook.boxName, 60),
        op: [{ c: cashBook.currency, b: sealedAmount(cashBook.opening, cashBook.currency) }],
      };
  }
}

export function verifyPayload(request: StatementRequest, meta: StatementMeta, data: StatementData, kid: string) {
  // A request without a kind is treated as a bank statement, with totals and balances.
  // documentKeys reads the request itself, and its default branch agrees with this.
  const docType = request.docType ?? 'bank';
  const withTotals = WITH_TOTALS.includes(docType);
  // JSON.stringify writes the keys in the order they stand here, so moving a line changes the
  // signed text. Spreading false, null or undefined adds nothing, which lets the last two entries
  // be conditional. The document's own keys come last and would overwrite a common key of the same
  // name, so a new one must not reuse `ref`, `h`, `from` or the like.
  return {
    v: 2,
    iss: issuerName(meta.issuer),
    kid,
    ref: meta.ref,
    h: meta.hash,
    from: request.from,
    to: request.to,
    holder: cut(request.accountHolder?.name, 80),
    // The verifier checks this time against the certificate's validity.
    at: (data.delegation && data.signedAt) || undefined,
    acc: WITHOUT_ACCOUNTS.includes(docType) ? 0 : (request.accounts?.length ?? 0),
    txn: transactionCount(request, data),
    tot: withTotals ? currencyTotals(request, data) : [],
    bal: withTotals ? currencyBalances(request) : [],
    ...(OF_ONE_BANK.includes(docType) && { bk: cutIfPresent(request.bankName?.trim(), 60) }),
    ...documentKeys(request, data),
  };
}
