/** Stands in for the issuing flow where the core issues nothing: the export window, for one bank at a time. */

import { banner } from '#pages/kit/banner';
import { el, fill } from '#pages/kit/el';
import { section, stack } from '#pages/kit/layout';
import type { Surface } from '#pages/kit/surfaces';
import { segmented } from '#pages/kit/tabs';
import type { StoredTransaction } from '#shared/bank-records';
import { counted, formatCount } from '#shared/written-money';
import { renderExport } from '../export-window';
import { enrichFor, storedBankLedger } from '../reads';
import type { StatementBank, StatementFacts } from '../records';

const NO_ROWS =
  'No transactions stored for this bank yet — open Bank and refresh to bring the history in. An account certificate or card exports without them.';

/**
 * Keyed by the managed client id of each bank.
 */
type Ledgers = ReadonlyMap<number, readonly StoredTransaction[]>;

/**
 * Reads the ledgers of all banks together and draws once the last has arrived, so a later change
 * of bank needs no further read. One failed read rejects the whole call, and nothing is drawn from
 * the others.
 */
export async function renderExportSurface(surface: Surface, facts: StatementFacts, wanted: number): Promise<void> {
  const { signal } = surface;
  const read = async ({ mc }: StatementBank) => [mc.id, await storedBankLedger(mc.id, { signal })] as const;
  const ledgers = new Map(await Promise.all(facts.banks.map(read)));
  // The signal may have been aborted during the reads, and a late draw would replace whatever the
  // root holds by then.
  if (!signal.aborted) drawExport(surface, facts, ledgers, wanted);
}

function drawExport(surface: Surface, facts: StatementFacts, ledgers: Ledgers, wanted: number): void {
  const { companyId, companyLabel, holder, banks } = facts;
  // An id that matches no bank falls back to the first. NaN, which Number gives for an undefined
  // parameter, equals no id and ends there too.
  const bank = banks.find(({ mc }) => mc.id === wanted) ?? banks[0];
  const accounts = bank?.accounts ?? [];
  // Without any bank the company's id stands in; the ledger map has no entry for it, so the rows
  // are empty.
  const bankId = bank?.mc.id ?? companyId;
  const txns = ledgers.get(bankId) ?? [];
  const hasSeveral = banks.length > 1;
  const root = el('div');
  const picker = segmented(
    banks.map(({ mc, name }) => ({ value: String(mc.id), label: name })),
    { label: 'Which bank', value: String(bankId), onChange: (id) => drawExport(surface, facts, ledgers, Number(id)) },
  );
  fill(
    surface.root,
    stack(
      { gap: 5 },
      hasSeveral && section({ title: 'Bank' }, picker),
      txns.length === 0 && banner({ text: NO_ROWS }),
      root,
    ),
  );
  const accountCount = accounts.length === 0 ? 'no accounts' : counted(accounts.length, 'account');
  // The copied surface has the inner element as its root, so the export draws below the picker and
  // the banner, not over them.
  renderExport(
    { ...surface, root },
    {
      managedClientId: bankId,
      clientLabel: companyLabel,
      walletLabel: `${accountCount} · ${formatCount(txns.length)} stored transactions`,
      transactions: txns,
      totalAvailable: txns.length,
      accountHolder: holder,
      accounts,
      bankName: bank?.name,
      company: hasSeveral
        ? { id: companyId, label: companyLabel, banks: banks.map(({ name }) => name), holder }
        : undefined,
      enrichAccounts: enrichFor(bankId),
    },
  );
}
