/** People and bills are named both with and without the prefix of their program id. They are compared without. */

export function bareUid(person: string | null | undefined): string {
  return (person ?? '').replace(/^qz:person:/, '').toLowerCase();
}

export function bareBill(bill: string): string {
  return bill.replace(/^qz:bill:/, '');
}
