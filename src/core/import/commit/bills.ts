/** Puts the unpaid invoices of an import in To Pay. */
import { readFile } from 'node:fs/promises';
import { attempt } from '#core/base/background';
import { denyReason } from '#core/identity/access';
import { ALREADY_IN_TO_PAY, actOnBill, addBill } from '#core/payments/bills/client';
import { FILE_NOT_SENT, putInVault } from '#core/payments/bills/file-rules';
import { errorText } from '#shared/errors';
import type { ImportLine } from '#shared/import/lines';
import { platformLabel } from '#shared/import/platforms';
import type { StagedFile } from '#shared/import/sessions';
import { toCents } from '#shared/money';
import { type JsonRecord, presentFields } from '#shared/values';
import { recordOutcome } from '../sessions/tables';
import { announce, type CommitRun, type DecidedLine, problem } from './run';

const LONGEST_REASON = 100;

type Added = { ok: true; bill: string | null } | { ok: false; error: string };

/** What the export says of the invoice, as the service names it. */
function fieldsOf({ total, currency, dueDate, date, number, supplier }: ImportLine): JsonRecord {
  // A bill counts hundredths in every currency.
  const amount = total === null ? null : String(toCents(Math.abs(total)));
  const money = presentFields({ amount, currency, due: dueDate, issue_date: date, invoice_number: number });
  return {
    ...(Object.keys(money).length > 0 && { money }),
    ...(supplier && { payee: { name: supplier } }),
  };
}

async function addLine(mcId: number, files: readonly StagedFile[], line: ImportLine, note: string): Promise<Added> {
  const denied = denyReason(mcId, 'docs.add');
  if (denied) return { ok: false, error: denied };
  for (const { path, name, mime, sha256 } of files) {
    const file = { name, mime, sha256, bytes: await readFile(path) };
    await putInVault(mcId, file).catch((cause) => {
      throw new Error(FILE_NOT_SENT, { cause });
    });
  }
  const docs = files.map((file, place) => ({ ...file, role: place === 0 ? 'invoice' : 'other' }));
  const add = () => addBill(mcId, docs, { channel: 'upload', note });
  const first = await add();
  // Without an answer nobody knows whether the bill is there. A file makes one bill only, so it is safe to ask again.
  const added = !first.ok && first.offline ? await add() : first;
  if (!added.ok) return added.code === ALREADY_IN_TO_PAY ? { ok: true, bill: added.bill ?? null } : added;
  const { bill } = added.moved;
  const fields = fieldsOf(line);
  // The service reads the file too, so the bill is as good without them.
  if (Object.keys(fields).length > 0)
    await attempt('[import] bill facts', () => actOnBill(mcId, bill, 'edit', { fields }));
  return { ok: true, bill };
}

/** Answers the lines that To Pay did not take. */
export async function putInToPay(run: CommitRun, unpaid: readonly DecidedLine[]): Promise<DecidedLine[]> {
  const { session, result } = run;
  const refused: DecidedLine[] = [];
  const { id, managed_client_id: mcId, platform, file_name } = session;
  for (const decided of unpaid) {
    const { line, files } = decided;
    const note = `Imported from ${platformLabel(platform)} (line ${line.index + 1} of ${file_name || 'the export'})`;
    const added = await addLine(mcId, files, line, note).catch(
      (error): Added => ({ ok: false, error: errorText(error, LONGEST_REASON) }),
    );
    if (added.ok) {
      result.toPay++;
      recordOutcome(id, line.index, { bill_uid: added.bill ?? 'bill' });
    } else {
      problem(run, line, `not put in To Pay — ${added.error || 'refused'} (it is in Records, unlinked)`);
      refused.push(decided);
    }
    announce(run, 'writing', result.toPay, unpaid.length, 'Putting the unpaid invoices in To Pay…');
  }
  return refused;
}
