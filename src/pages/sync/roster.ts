/** What the roster knows of a bank record, in the words of the status screens. */
import { bankName } from '#shared/bank-kinds';
import type { ManagedClient } from '#shared/managed-client';
import type { BankOf } from './company-words';

export type Roster = readonly Pick<ManagedClient, 'id' | 'label' | 'bank_kind'>[];

export function bankNamer(roster: Roster): BankOf {
  return (mcId) => {
    const client = roster.find(({ id }) => id === mcId);
    return client ? bankName(client.bank_kind) : null;
  };
}

/** The record's label without the bank that follows the company's name; empty when it is not listed. */
export function companyLabel(roster: Roster, mcId: number): string {
  return roster.find(({ id }) => id === mcId)?.label.replace(/\s·\s.*$/s, '') ?? '';
}
