/** What the network service works out of a budget year: the owner's report, the export, the lock, priced jobs, the fleet. */

import type { Operations, Sender } from '#bridge/operations';
import { safeFileName, saveChosenFile } from '#core/base/files';
import { host } from '#core/base/host';
import { refusal } from '#core/base/refusal';
import { personDownload } from '#core/network/client';
import type { SetInput } from '#shared/budget/service-reports/fleet';
import type { OwnerReport } from '#shared/budget/service-reports/owner-report';
import type { ExportAnswer } from '#shared/budget/service-reports/period-lock';
import type { PricedMaintenance } from '#shared/budget/service-reports/priced-maintenance';
import { hasDayShape, utcDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { isOneOf, isPresent, record, text } from '#shared/values';
import { fleet, setApply, setPreview, setSave } from './fleet';
import { lock, lockKnown } from './lock';
import {
  asMember,
  notMember,
  read,
  refusalOf,
  type ServiceRead,
  type ServiceRefusal,
  type ServiceWrite,
  urlOf,
  withMember,
  withWrittenMember,
  write,
  writeAnew,
} from './transport';

/**
 * A letter and two digits, such as P09. The line goes into the query unescaped, so nothing else
 * may get there.
 */
const HEAD = /^[A-Z][0-9]{2}$/;
const FORMATS = ['pdf', 'csv'] as const;

interface ExportInput {
  from: string;
  to: string;
  /** Whether the receipts are asked for too. */
  receipts?: boolean;
}

/** For a member, and a year that can be one. `budget` is the path of the year's budget. */
async function ofYear<Given>(id: unknown, year: unknown, work: (uid: string, budget: string) => Promise<Given>) {
  // The year becomes part of the path, so it must be a whole number from 2000 to 2999; the string
  // "2026" is refused too. A bad year gets the same words as a company the person isn't in, and
  // nothing is asked of the service.
  const isYear = Number.isInteger(year) && Number(year) >= 2000 && Number(year) < 3000;
  return isYear ? asMember(id, (uid) => work(uid, `budget/${year}`)) : notMember();
}

/**
 * A line of another shape isn't refused: the query is left off, as when no line is given.
 */
async function priced(uid: string, budget: string, line: unknown): Promise<ServiceRead<PricedMaintenance>> {
  const query = HEAD.test(text(line)) ? `?line=${line}` : '';
  return withMember<PricedMaintenance>(await read(uid, `${budget}/maintenance${query}`), 'bridge');
}

async function report(uid: string, budget: string): Promise<ServiceRead<OwnerReport>> {
  return withMember<OwnerReport>(await read(uid, `${budget}/report`), 'sections');
}

/** The path is null when the person cancels. */
async function reportFile(
  parent: Sender,
  uid: string,
  budget: string,
  format: (typeof FORMATS)[number],
): Promise<{ ok: true; data: { path: string | null } } | ServiceRefusal> {
  // The file goes round `read` and its kept answers, unlike the report shown on the screen.
  const { bytes, status, code, name } = await personDownload(urlOf(uid, `${budget}/report?format=${format}`), uid);
  // No bytes count as a refusal whatever the status. The message is empty, so the words come from
  // the code or the status.
  if (!bytes?.length) return refusalOf({ status, code, message: '' });
  // `budget` ends in a year of four digits, which `ofYear` has made sure of: budget/2026 gives
  // "Owner report 2026.pdf".
  const path = await host().dialogs.saveFile({
    parent,
    title: 'Save the owner report',
    defaultPath: safeFileName(name ?? '', `Owner report ${budget.slice(-4)}.${format}`),
    filters: [{ name: format.toUpperCase(), extensions: [format] }],
  });
  if (!path) return { ok: true, data: { path: null } };
  // A failed save becomes a refusal with the error's text, so the caller gets a value and no
  // rejection.
  return saveChosenFile(path, bytes).then(
    () => ({ ok: true, data: { path } }),
    (error) => refusal(errorText(error)),
  );
}

/** Sending twice on one day is one action. */
function reportSend(uid: string, budget: string): Promise<ServiceWrite> {
  // The body is empty, so a key made from it would be the same on every day. The day is put into
  // the key instead, and it changes at midnight UTC.
  return write(uid, `${budget}/report/send`, {}, { day: utcDay() });
}

async function exportRun(uid: string, budget: string, input: unknown): Promise<ServiceWrite<ExportAnswer>> {
  const { from, to, receipts } = record(input);
  // Days of this shape sort as text, so the strings can be compared directly. One and the same day
  // for both is allowed. How long the period may be is left to the service, which refuses with
  // 2914.
  if (!hasDayShape(from) || !hasDayShape(to) || from > to)
    return refusal('Pick the first and the last day, the first before the last');
  // Receipts are included unless `receipts` is exactly false, so leaving it out asks for them.
  const body = { from, to, entity: uid, receipts: receipts !== false };
  return withWrittenMember<ExportAnswer>(await writeAnew(uid, `${budget}/export`, body), 'files');
}

/**
 * Every entry that takes arguments gets the sender first, but only `p3ReportFile` uses it, as the
 * parent of its dialog. `report` and `reportSend` can be handed over as they are, because their
 * parameters are just what `ofYear` passes.
 */
export const serviceReportOperations = {
  p3Priced: (_sender: Sender, id: number, year: number, line?: string | null) =>
    ofYear(id, year, (uid, budget) => priced(uid, budget, line)),
  p3Report: (_sender: Sender, id: number, year: number) => ofYear(id, year, report),
  // The format ends up in the address and in the file's name, so it is checked against the list at
  // run time as well.
  p3ReportFile: (sender: Sender, id: number, year: number, format: (typeof FORMATS)[number]) =>
    isOneOf(format, FORMATS)
      ? ofYear(id, year, (uid, budget) => reportFile(sender, uid, budget, format))
      : Promise.resolve(notMember()),
  p3ReportSend: (_sender: Sender, id: number, year: number) => ofYear(id, year, reportSend),
  p3Export: (_sender: Sender, id: number, year: number, input: ExportInput) =>
    ofYear(id, year, (uid, budget) => exportRun(uid, budget, input)),
  // Null or a missing day means unlock, so only a day that is present has its shape checked.
  p3Lock: (_sender: Sender, id: number, through: string | null, note?: string | null) =>
    isPresent(through) && !hasDayShape(through)
      ? Promise.resolve(refusal('Pick the last day to lock'))
      : asMember(id, (uid) => lock(uid, through ?? null, note)),
  // It goes without a check here, since `lockKnown` looks at the membership itself and answers an
  // unknown lock instead of a refusal.
  p3LockKnown: (_sender: Sender, id: number, year?: number) => lockKnown(id, year),
  p3Fleet: () => fleet(),
  p3SetSave: (_sender: Sender, input: SetInput) => setSave(input),
  p3SetPreview: (_sender: Sender, set: string, companies: string[]) => setPreview(set, companies),
  p3SetApply: (_sender: Sender, set: string, companies: string[]) => setApply(set, companies),
} satisfies Operations;
