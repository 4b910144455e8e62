/** The routes under `maint/`. */
import type { Row } from '#shared/budget/plan/records';
import { getOrCreate, uniqueBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { integerOrNull, type JsonRecord, records, text, textOrNull, texts } from '#shared/values';
import { requireOpenPeriod } from '../budget/locks';
import { Books, type Office } from '../provisioning/books';
import { tagged } from '../provisioning/routes';
import { onHand } from '../provisioning/stock';
import { refuse } from '../refusals';
import { equipmentOf, jobOf, jobsOf, readingsOf } from './plan';
import { type JobBody, newRecordId } from './records';

/**
 * Returns the job's new body without storing it; the route puts it under the job's own id. Other
 * records, such as readings and stock moves, are written by the step itself.
 */
type Step = (books: Books, job: Row<JobBody>, sent: JsonRecord) => JobBody;

/** From the place that holds most of each. */
function takeFromStock(books: Books, job: string, parts: JsonRecord[]): void {
  const places = books.all('prov.location').map(({ qzid }) => ({ from: qzid, held: onHand(books, qzid) }));
  for (const part of parts) {
    const item = text(part.item);
    // `toSorted` leaves `places` as it was for the next part. A place without the item counts as
    // holding 0.
    const [fullest] = places.toSorted((a, b) => (b.held.get(item) ?? 0) - (a.held.get(item) ?? 0));
    // One place serves the whole part, so the move is capped at what it holds: 5000 asked and 3000
    // held there moves 3000.
    const qty_milli = Math.min(integerOrNull(part.qty_milli) ?? 0, fullest?.held.get(item) ?? 0);
    const move = { item, from: fullest?.from, qty_milli, at: books.now(), maint: job };
    // A missing quantity, an item held nowhere or a lack of places all come to 0 and leave no
    // move.
    if (qty_milli > 0) books.add('prov.move', move);
  }
}

/**
 * Makes all its own checks before the first write, so a call refused by them records nothing. Then
 * it stores the reading, takes the parts, opens the next job if the work recurs, and returns this
 * one as done.
 */
const markDone: Step = (books, { qzid, body: job }, sent) => {
  const { on } = sent;
  const [hours, actual_minor] = [integerOrNull(sent.hours), integerOrNull(sent.actual_minor)];
  const photos = texts(sent.photos);
  // With no unit or no reading the floor is 0, so negative hours are still refused below.
  const last = readingsOf(books, job.equipment).at(-1)?.hours ?? 0;
  const { blobs } = books.office.vault.of(books.company.uid);
  // `isDay` must come first: `on` is whatever was sent, and only a day can be compared with today.
  // A cost that is missing or not an integer is refused here too.
  if (!isDay(on) || on > books.today() || actual_minor === null)
    refuse(422, 2909, 'A job is done on a day that has come.');
  // The same reading again is allowed, as a unit may not have run since.
  if (hours !== null && hours < last) refuse(422, 2907, `The meter already read ${last} h: a reading cannot be lower.`);
  if (photos.some((doc) => !blobs.has(shaOfDocQzid(doc) ?? ''))) refuse(422, 2105, 'A photo has not been uploaded.');
  // Asked for the day the job was done, not for today.
  requireOpenPeriod(books.office.network, books.company.uid, on);

  if (job.equipment && hours !== null) books.put('rec.meter', newRecordId(), { equipment: job.equipment, on, hours });
  takeFromStock(books, qzid, records(sent.parts_used));
  // A job with an interval is followed by a new open one that counts from this service: done at
  // 650 h with 250 h between services, it is next due at 900 h. Name, budget head and unit carry
  // over, while orders, quotes, the planned day and the estimate's items start empty. A job
  // without an interval has no successor.
  if (job.every.hours || job.every.months) {
    const estimate = { current_minor: job.estimate.current_minor, items: [] };
    const next = { status: 'open', last_done: { hours, on }, planned_on: null, orders: [], quotes: [], estimate };
    books.put('rec.maint', newRecordId(), { ...job, ...next });
  }
  return { ...job, status: 'done', done: { on, actual_minor, notes: textOrNull(sent.notes), photos } };
};

const askQuotes: Step = (books, { body: job }, sent) => {
  const asked = texts(sent.suppliers).map((supplier) => ({ supplier }));
  // One unknown supplier refuses the whole request, so no part of the list is stored.
  if (asked.some(({ supplier }) => !books.find('prov.supplier', supplier))) refuse(422, 2909, 'No such supplier.');
  // Quotes already on the job go in first, and a supplier is listed once however often it is
  // asked.
  return { ...job, quotes: uniqueBy([...job.quotes, ...asked], ({ supplier }) => supplier) };
};

export function maintenanceRoutes(office: Office): void {
  const { network, pilot } = office;
  // Holds answers by idempotency key, for both steps below.
  const answered = network.keep('maintenance.answered', () => new Map<string, unknown>());
  const reads = { jobs: jobsOf, equipment: (books: Books) => ({ equipment: equipmentOf(books) }) };

  for (const [name, read] of Object.entries(reads)) {
    network.companyRoute('GET', `maint/${name}`, ['member'], (call) => {
      pilot.requirePilot(call);
      return tagged(call, read(new Books(office, call.company.uid, call.person.uid)));
    });
  }

  // The names here are the last part of each path, so renaming one changes the route.
  for (const [name, step] of Object.entries({ done: markDone, quotes: askQuotes })) {
    network.companyRoute('POST', `maint/jobs/:job/${name}`, ['maint.edit'], (call) => {
      pilot.requirePilot(call);
      const key = call.headers.get('idempotency-key') ?? refuse(422, 2909, 'The step has no key.');
      // A repeat with a known key gets the first answer back and runs nothing. Without this, a
      // resent "done" would meet the 409 below instead of its answer.
      return getOrCreate(answered, key, () => {
        const books = new Books(office, call.company.uid, call.person.uid);
        const job = books.find('rec.maint', call.param('job')) ?? refuse(404, 2908, 'No such job.');
        if (job.body.status === 'done') refuse(409, 2908, 'This job is done already.');
        // The step runs before `jobOf`, so the answer already reflects any reading it stored.
        return { job: jobOf(books, books.put('rec.maint', job.qzid, step(books, job, call.body))) };
      });
    });
  }
}
