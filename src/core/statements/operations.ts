/*
 * Maps statement and tax operations to the core functions that do the work, so that the handlers
 * hold little beyond argument clean-up and access checks. An id goes through idOf before anything
 * uses it, and the sender that comes first in each signature plays no part here. The closing
 * satisfies clause has the compiler hold the object to the Operations contract while each handler
 * keeps its own inferred type.
 */
import type { Operations, Sender } from '#bridge/operations';
import { issuedPath, listIssued } from '#core/archive/statements';
import { host } from '#core/base/host';
import { openDocumentFile } from '#core/documents/open';
import { assertReader, assertRole, mayRead } from '#core/identity/access';
import { primaryOf, scopeIds } from '#core/store/companies';
import { perCompany } from '#core/store/per-company';
import { idOf, text } from '#shared/values';
import { type AccountantInput, getAccountant, setAccountant, setHomeCountry } from './accountant';
import { type BundleArguments, prepareBundle } from './accountant/bundle';
import { periodCloseBundle } from './close-pack';
import { type CompanyStatementInput, statementAccounts } from './company-statement';
import { exportHistory } from './export';
import { type Outcome, outcomeOf } from './export/outcome';
import { exportCompanyStatement, type IssueInput, issueStatement } from './issue';
import { readBundle } from './read-request';
import type { StatementRequest } from './records';
import { buildTaxPack } from './tax-pack';

/**
 * The access check runs inside the callback, so a refusal reaches outcomeOf as a rejection, just
 * as a failed open does. The caller names a file by hash alone, and the path is looked up within
 * the company's own scope.
 */
function revealIssued(mcId: number, hash: string, how: unknown): Promise<Outcome> {
  return outcomeOf('The file could not be opened.', async () => {
    assertReader(mcId, 'txn.read');
    const path = issuedPath(scopeIds(primaryOf(mcId)), hash);
    if (!path) return { ok: false, error: 'The file is no longer where it was saved.' };
    // Only the exact value 'show' reveals the folder; anything else, a missing value included,
    // opens the document.
    await (how === 'show' ? host().shell.showInFolder(path) : openDocumentFile(path, 'openPath'));
    return { ok: true };
  });
}

export const statementOperations = {
  statementsAccounts: (_sender: Sender, id: number) => statementAccounts(idOf(id)),
  exportHistory: (_sender: Sender, request: StatementRequest) => exportHistory(request),
  exportCompanyStatement: (_sender: Sender, input: CompanyStatementInput) => exportCompanyStatement(input),
  periodCloseBundle: (_sender: Sender, request: StatementRequest) => periodCloseBundle(request),
  statementsIssue: (_sender: Sender, input: IssueInput) => issueStatement({ ...input }),
  // A caller without the right gets an empty list here, whereas statementsReveal asserts the same
  // right.
  statementsIssued: (_sender: Sender, id: number) =>
    mayRead(idOf(id), 'txn.read') ? listIssued(scopeIds(primaryOf(idOf(id)))) : [],
  statementsReveal: (_sender: Sender, id: number, hash: string, how?: 'show' | 'open') =>
    revealIssued(idOf(id), text(hash), how),

  taxesBuildPack: (_sender: Sender, id: number, from: string, to: string, label: string) =>
    buildTaxPack(idOf(id), text(from), text(to), text(label)),
  taxesAccountantGet: perCompany((_sender: Sender, id: number) => getAccountant(idOf(id))),
  taxesAccountantSet: perCompany((_sender: Sender, id: number, accountant: AccountantInput) => {
    // The role must be asserted before the write, since a throw here is what keeps setAccountant
    // from running.
    assertRole(idOf(id), 'docs.add');
    return setAccountant(idOf(id), accountant);
  }),
  taxesSetHomeCountry: perCompany((_sender: Sender, id: number, code: string) => {
    assertRole(idOf(id), 'docs.add');
    setHomeCountry(idOf(id), text(code));
  }),
  taxesPrepareBundle: (_sender: Sender, id: number, request: BundleArguments) =>
    prepareBundle(idOf(id), readBundle(request)),
} satisfies Operations;
