/** What the core is asked to sign. */
import type { IssueInput } from '#core/statements/issue';
import type { StatementRequest } from '#core/statements/records';
import { DOCUMENTS, hasPeriod } from '../documents';
import { bankWithAccounts, chosenBank, type Draft, documentTitle } from '../steps/draft';
import { dayWords } from '../words';

type Gathered = Pick<StatementRequest, 'transactions' | 'accounts'>;

/**
 * `today` is handed in, not read here, so the dates and the label of one request come from the
 * same day.
 */
export function statementRequest(draft: Draft, gathered: Gathered, today: string): StatementRequest {
  const { facts, kind } = draft;
  const bank = chosenBank(draft);
  // A kind without a period is dated to a single day: both ends are today, and the label says as
  // of when.
  const { from, to, label } = hasPeriod(kind)
    ? draft.period
    : { from: today, to: today, label: `as of ${dayWords(today)}` };
  // Without a chosen bank the company's own id stands in, and the `bankName` key is left out
  // altogether.
  return {
    managedClientId: bank?.mc.id ?? facts.companyId,
    format: 'pdf',
    docType: DOCUMENTS[kind].docType,
    from,
    to,
    rangeLabel: label,
    clientLabel: facts.companyLabel,
    walletLabel: bankWithAccounts(draft),
    accountHolder: facts.holder,
    ...gathered,
    ...(bank && { bankName: bank.name }),
  };
}

export function issueInput(draft: Draft, req: StatementRequest): IssueInput {
  return { req, also: draft.kind === 'bank' ? [...draft.also] : [], label: documentTitle(draft) };
}

/** The core gathers the rows of all banks itself, so none are sent. */
export function companyInput(draft: Draft): IssueInput {
  const { companyId, companyLabel, holder } = draft.facts;
  const { from, to, label } = draft.period;
  // Shared by the request and its company part, so the two cannot differ in company or period.
  const asked = { managedClientId: companyId, format: 'pdf', from, to, rangeLabel: label } as const;
  return {
    ...issueInput(draft, { ...asked, transactions: [] }),
    company: { ...asked, clientLabel: companyLabel, accountHolder: holder },
  };
}
