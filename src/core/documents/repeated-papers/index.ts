/**
 * Papers that only repeat what another one of the same purchase says: an invoice and its till receipt, one slip that two people
 * photographed, or an invoice and its correction. Each stays as it is, but the purchase's VAT is claimed once.
 */
import { sql } from '#core/store/db';
import { toCents } from '#shared/money';
import { areOfOneSupplier } from '#shared/papers/kinship';
import { SEPARATE_DOCUMENTS } from '../links/decisions';
import { askedOfNewcomers } from './answers';
import { repeatedOfDay } from './of-one-day';
import { corrected, correctedNumbers } from './of-one-number';
import { paymentsWith, repeatedOn } from './of-one-payment';
import {
  AS_STORED,
  type Found,
  firstNumberOf,
  IS_READ,
  type MaybePaid,
  PAPER_COLUMNS,
  type Paper,
  type Repeated,
} from './paper';

function bySupplier<Each extends Paper>(papers: readonly Each[]): Each[][] {
  const groups: Each[][] = [];
  for (const paper of papers) {
    const own = groups.find((group) => group.every((other) => areOfOneSupplier(other, paper)));
    if (own) own.push(paper);
    else groups.push([paper]);
  }
  return groups;
}

/**
 * Whatever their payments, and also where they have none yet. A paper's copy may belong to another period, by the day of its
 * supply, so all papers of these days are looked at.
 */
function repeatedAnywhere(ids: string): Found[] {
  const papers = sql<MaybePaid>(`
    SELECT ${PAPER_COLUMNS}, linked_transfer_mc || '/' || linked_transfer_id AS payment FROM parsed_invoices AS doc
    WHERE document_type IN ('invoice', 'receipt') AND total IS NOT NULL AND issue_date <> '' AND ${IS_READ}
      AND id NOT IN (${SEPARATE_DOCUMENTS}) AND (
        id IN (SELECT value FROM json_each(@ids)) OR (managed_client_id, invoice_number) IN (
          SELECT managed_client_id, invoice_number FROM parsed_invoices
          WHERE id IN (SELECT value FROM json_each(@ids)) AND invoice_number <> ''
        ) OR (managed_client_id, invoice_number) IN (
          SELECT value ->> 'mcId', value ->> 'number' FROM json_each(@corrected)
        ) OR (managed_client_id, issue_date) IN (
          SELECT managed_client_id, issue_date FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(@ids))
        )
      )
    ${AS_STORED}
  `).all({ ids, corrected: JSON.stringify(correctedNumbers(ids)) });
  const ofOneSum = Map.groupBy(papers, (paper) => [paper.issue_date, toCents(paper.total), paper.currency].join('|'));
  const invoices = papers.filter(({ document_type: type }) => type === 'invoice');
  const ofOneNumber = Map.groupBy(invoices, firstNumberOf);
  ofOneNumber.delete('');
  return [
    ...[...ofOneSum.values()].flatMap(repeatedOfDay),
    ...[...ofOneNumber.values()].flatMap((alike) => bySupplier(alike).flatMap(corrected)),
  ];
}

/** Those among these documents whose VAT another one already stands for. */
export function repeatedPapers(invoiceIds: readonly number[]): Map<number, Repeated> {
  const ids = JSON.stringify(invoiceIds);
  return askedOfNewcomers(new Map([...repeatedAnywhere(ids), ...paymentsWith(ids).flatMap(repeatedOn)]));
}

/** The paper that a person has to compare this one with, as it may be of the same purchase. */
export function paperToCompare(invoiceId: number): Paper | null {
  const found = repeatedPapers([invoiceId]).get(invoiceId);
  return (found?.repetition !== 'sure' && found?.of) || null;
}
