/** What a bank tells of a transfer only when it is asked for that one. */
import type { BankTransaction } from './bank-records';

export const DETAIL_FIELDS = [
  'partnerName',
  'partnerAccount',
  'partnerAddress',
  'partnerCountryCode',
  'bankName',
  'bankSwift',
  'bankAddress',
  'bankCountryCode',
  'intermediaryBankName',
  'intermediaryBankSwift',
  'benefCity',
  'feeName',
  'fee',
] as const satisfies (keyof BankTransaction)[];

/** The listed row keeps its figures; the detail only says more of the other side, the fee and the documents. */
export function withTransferDetail<Row extends BankTransaction>(row: Row, detail: BankTransaction): Row {
  const told = DETAIL_FIELDS.filter((field) => detail[field]).map((field) => [field, detail[field]]);
  const documents = detail.documents?.length ? detail.documents : row.documents;
  return { ...detail, ...row, ...Object.fromEntries(told), documents };
}
