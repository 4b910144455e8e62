/** The yacht's maintenance plan, which lives at the network service. Nothing is queued while offline. */

import type { Operations, Sender } from '#bridge/operations';
import { refusal } from '#core/base/refusal';
import {
  asMember,
  lastRead,
  read,
  type ServiceRead,
  type ServiceWrite,
  write,
  writeAnew,
} from '#core/budget/service-reports/transport';
import { SERVICE_NAME } from '#shared/addresses';
import { hasDayShape } from '#shared/days';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { clippedOrNull, isPositiveInteger, type JsonRecord, record, records, text, texts } from '#shared/values';
import { MAX_MESSAGE, MAX_NOTES, type MaintenanceAnswer } from '#shared/vessel/maintenance';
import { pickPhotos, uploadPicked } from './photos';

interface DoneInput {
  on: string;
  hours: number | null;
  actual_minor: number;
  parts_used: { item: string; qty_milli: number }[];
  notes: string | null;
  photos: string[];
}

interface QuotesInput {
  suppliers: string[];
  note?: string | null;
  by?: string | null;
}

/**
 * The id becomes part of the request's path, so the pattern is anchored at both ends and has no
 * room for a slash or a dot.
 */
const JOB = /^qz:rec:[0-9a-f]{16,64}$/;
/**
 * Checks ids of suppliers and parts, which travel in the body and not in the path.
 */
const SPID = /^qz:[a-z]+:[A-Za-z0-9-]{8,80}$/;
const MAX_SUPPLIERS = 12;

/**
 * Zero is let in by itself, as isPositiveInteger leaves it out: a job may cost nothing and a meter
 * may stand at 0.
 */
function isWholeAmount(value: unknown): value is number {
  return value === 0 || isPositiveInteger(value);
}

/**
 * Reads the jobs and four other answers at the same time. Only the jobs are essential: without
 * them the whole read fails, while any other failure just leaves its part null.
 */
async function maint(uid: string): Promise<ServiceRead<MaintenanceAnswer>> {
  const besides = ['maint/equipment', 'prov/home', 'prov/suppliers', 'prov/items?filter=critical'];
  const [jobs, ...others] = await Promise.all([read(uid, 'maint/jobs'), ...besides.map((path) => read(uid, path))]);
  if (!jobs.ok) return jobs;
  if (!Array.isArray(jobs.data.jobs)) return refusal(`${SERVICE_NAME} answered without the jobs`);
  // The names follow the order of the paths in besides, so both must be changed together. A failed
  // answer becomes an empty record.
  const [equipment, home, suppliers, critical] = others.map((answer) => (answer.ok ? answer.data : {}));
  // Null means that the list could not be read, which an empty list would hide.
  const listOf = (value: unknown) => (Array.isArray(value) ? records(value) : null);
  // The currency is taken from this read of the home page, else from the last one kept, else EUR,
  // so a yacht in USD does not turn to euros when one read fails.
  const data: JsonRecord = {
    jobs: jobs.data,
    equipment: listOf(equipment?.equipment) && equipment,
    departments: listOf(home?.departments),
    suppliers: listOf(suppliers?.suppliers),
    critical: listOf(critical?.items),
    currency: text(home?.currency ?? lastRead(uid, 'prov/home')?.currency) || 'EUR',
  };
  // Spreading the jobs' answer keeps its other marks, such as the one for an offline read.
  return { ...jobs, data: data as JsonRecord & MaintenanceAnswer };
}

/**
 * Refuses a bad date, cost or id before anything is uploaded. Optional values are more lenient:
 * unreadable hours become null, and parts or photos of the wrong shape are left out.
 */
async function markDone(mcId: number, uid: string, job: string, input: JsonRecord): Promise<ServiceWrite> {
  const { on, hours, actual_minor } = input;
  if (!hasDayShape(on) || !isWholeAmount(actual_minor)) return refusal('Enter the date and the actual cost first');
  if (!JOB.test(job)) return refusal('Not a maintenance job');
  const body = {
    on,
    hours: isWholeAmount(hours) ? hours : null,
    actual_minor,
    parts_used: records(input.parts_used)
      .filter(({ item, qty_milli }) => SPID.test(text(item)) && isPositiveInteger(qty_milli))
      .map(({ item, qty_milli }) => ({ item, qty_milli })),
    notes: clippedOrNull(input.notes, MAX_NOTES),
    photos: texts(input.photos).filter(shaOfDocQzid),
  };
  // Photos go first, so the report never names one whose upload was refused. A result from
  // uploadPicked ends the call, and only without one is the job written.
  return (await uploadPicked(mcId, uid, body.photos)) ?? write(uid, `maint/jobs/${job}/done`, body);
}

async function askQuotes(uid: string, job: string, input: JsonRecord): Promise<ServiceWrite> {
  const suppliers = texts(input.suppliers).filter((supplier) => SPID.test(supplier));
  // Counted after the filter, so a list with only malformed ids is refused too.
  if (suppliers.length === 0) return refusal('Tick a supplier first');
  if (!JOB.test(job)) return refusal('Not a maintenance job');
  const note = clippedOrNull(input.note, MAX_MESSAGE);
  // Suppliers beyond the first 12 are dropped without a message.
  const asked = { suppliers: suppliers.slice(0, MAX_SUPPLIERS), notify: true };
  // A supplier who has not answered can be asked again in the same words.
  return writeAnew(uid, `maint/jobs/${job}/quotes`, {
    ...asked,
    ...(note && { note }),
    ...(hasDayShape(input.by) && { by: input.by }),
  });
}

/**
 * What comes over the bridge is not held to its declared types at run time, so ids and inputs pass
 * through text and record before use.
 */
export const maintenanceOperations = {
  p3Maint: (_sender: Sender, id: number) => asMember(id, maint),
  p3MarkDone: (_sender: Sender, id: number, job: string, input: DoneInput) =>
    asMember(id, (uid, mcId) => markDone(mcId, uid, text(job), record(input))),
  p3AskQuotes: (_sender: Sender, id: number, job: string, input: QuotesInput) =>
    asMember(id, (uid) => askQuotes(uid, text(job), record(input))),
  p3PickPhotos: (sender: Sender) => pickPhotos(sender),
} satisfies Operations;
