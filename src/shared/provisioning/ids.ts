/** People and bills are named both with and without the prefix of their program id. They are compared without. */

export function bareUid(person: string | null | undefined): string {
  return (person ?? '').replace(/^qz:person:/, '').toLowerCase();
}

/** The id by which the log knows the bill. */
export function billQzid(bill: string): string {
  return `qz:bill:${bareBill(bill)}`;
}

export function bareBill(bill: string): string {
  return bill.replace(/^qz:bill:/, '');
}
