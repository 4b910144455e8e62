import type { StatementRequest } from '#core/statements/records';

/** Whose taxes a screen shows, as its documents name the company. */
export interface TaxCompany extends Pick<StatementRequest, 'accountHolder' | 'accounts'> {
  managedClientId: number;
  clientLabel: string;
}
