/** The company's own papers are published like its documents, under addresses made from their references. */
import { log } from '#core/base/log';
import { capabilityIdFor, capabilityUrlFor } from '#core/documents/hosting';
import { serveBase } from '#core/documents/hosting/config';
import { canAct } from '#core/identity/access';
import type { VaultContext } from '#core/network/vault/state';
import type { VaultTransport } from '#core/network/vault/transport';
import { placeholders, sql } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { orElse } from '#core/store/guarded';
import { textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { LABELS } from '#shared/labels';
import { askToHost, isServed } from './requests';

/**
 * Counts papers that passed the checks in hostablePapers, not rows read. With 70 hostable papers
 * one push asks for 50, and the other 20 wait for a later one.
 */
const PAPERS_PER_PUSH = 50;
/**
 * The key in settings is this prefix followed by the paper's reference. hostCompanyDocuments
 * writes it and hostablePapers looks for it, so both must build it alike, or served papers would
 * be sent again.
 */
const HOSTED_PREFIX = 'company_doc_hosted:';

interface Paper {
  ref: string;
  path: string;
  url: string;
  mime: string | null;
  name: string | null;
}

/**
 * Both the assigning and the later check of a stored address derive the id here. A change to the
 * label or the separator would make addresses already stored fail that check.
 */
function capabilityOfPaper(ref: string): string {
  return capabilityIdFor(`${LABELS.companyDocument}|${ref}`);
}

/** Before a push, so that the addresses travel with the rows. Answers how many papers got one. */
export function assignCompanyDocAddresses({ areas, primaryId, mcIds }: VaultContext): number {
  if (!areas.has('documents') || !canAct(primaryId, 'docs.add')) return 0;
  return orElse(0, () => {
    const refs = sql<string>(`
      SELECT external_ref FROM company_documents
      WHERE managed_client_id IN (${placeholders(mcIds)}) AND file_path <> '' AND coalesce(hosted_url, '') = ''
    `)
      .pluck()
      .all(...mcIds);
    // Rows that already have an address are not in refs, so an address made elsewhere is left as
    // it is.
    const assign = sql('UPDATE company_documents SET hosted_url = ? WHERE external_ref = ?');
    return sumBy(refs, (ref) => assign.run(capabilityUrlFor(serveBase(), capabilityOfPaper(ref)), ref).changes);
  });
}

function hostablePapers(mcIds: readonly number[], inVault: ReadonlySet<string>) {
  const papers = sql<Paper>(`
    SELECT external_ref AS ref, file_path AS path, hosted_url AS url, mime_type AS mime, name FROM company_documents
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND hosted_url <> '' AND file_path <> ''
      AND NOT EXISTS (SELECT 1 FROM settings WHERE key = ? || external_ref)
  `).all(...mcIds, HOSTED_PREFIX);
  // The checks run before the cut to a batch. If the SQL limited the rows instead, 50 papers with
  // foreign addresses could fill the batch each time and keep the rest out.
  const hostable = papers.flatMap((paper) => {
    const capability_id = capabilityOfPaper(paper.ref);
    // An address of another scheme is not ours to serve.
    const sha256 = paper.url.endsWith(`=${capability_id}`) ? hashFile(paper.path)?.sha256 : undefined;
    // A paper goes on only when its file can be hashed and inVault holds that hash, because the
    // service can serve only content that the vault has.
    return sha256 && inVault.has(sha256) ? [{ ...paper, capability_id, sha256 }] : [];
  });
  return hostable.slice(0, PAPERS_PER_PUSH);
}

/** Answers how many papers became served. After a failure the next push tries again. */
export async function hostCompanyDocuments(
  ctx: VaultContext,
  transport: VaultTransport,
  inVault: ReadonlySet<string>,
): Promise<number> {
  try {
    const papers = hostablePapers(ctx.mcIds, inVault);
    if (papers.length === 0) return 0;
    const statuses = await askToHost(transport, papers);
    // A paper that the service refuses or does not mention gets no settings key, so the next push
    // offers it again.
    const served = papers.filter((paper) => isServed(statuses.get(paper.capability_id)));
    for (const { ref } of served) textSetting(HOSTED_PREFIX + ref).set(nowIso());
    return served.length;
  } catch (error) {
    // The error ends here and becomes a count of 0, so a failure to publish papers does not fail
    // the push that called.
    log.debug(`[vault] ${ctx.uid}: company papers not published — ${errorText(error, 160)}`);
    return 0;
  }
}
