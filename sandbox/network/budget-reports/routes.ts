/** The reports of a budget year, the auditors' export and the period lock. */
import { isDay } from '#shared/days';
import { clippedOrNull, isOneOf, type JsonRecord } from '#shared/values';
import type { Year } from '../budget/budgets';
import { lockRows, lockView } from '../budget/locks';
import { withTag } from '../budget/routes';
import type { CompanyCall } from '../network';
import { refuse } from '../refusals';
import { exportAudit } from './audit-export';
import { type Desk, ownerReportOf } from './owner-report';
import { pricedMaintenanceOf } from './priced-maintenance';

/**
 * Registers the routes by which a company reads, sends and exports its budget year, locks periods
 * and prices maintenance. Each handler passes the pilot check before it does anything else, and
 * then the permission its action needs, if it names one. The three POST routes run through `once`,
 * which files the answer in `answered` under the caller's idempotency key. Sending also leaves a
 * stamp in `sent`, which reportOn hands to later reports of the same company and year.
 */
const NOT_ALLOWED = 2095;
const INVALID = 2889;

/**
 * The right to edit includes the right to read, so either one is enough.
 */
function requireReader({ can }: CompanyCall): void {
  if (!can('budget.read') && !can('budget.edit')) refuse(403, NOT_ALLOWED, '');
}

function requireAdmin({ can }: CompanyCall): void {
  if (!can('people.admin')) refuse(403, NOT_ALLOWED, '');
}

/** On the screen, or as a file. */
async function answerReport(call: CompanyCall, report: ReturnType<typeof ownerReportOf>): Promise<Response> {
  const { format } = call.query;
  // An unknown or absent format is no error: it gets the report for the screen.
  if (!isOneOf(format, ['pdf', 'csv'])) return withTag(call, report);
  // Imported only when a file is asked for, so the PDF library is not loaded for the screen.
  const { reportCsv, reportPdf } = await import('./report-files');
  const bytes = format === 'pdf' ? await reportPdf(report) : Buffer.from(reportCsv(report));
  const name = `${report.yacht} - ${report.title}.${format}`;
  return new Response(new Uint8Array(bytes), {
    headers: {
      'content-type': format === 'pdf' ? 'application/pdf' : 'text/csv',
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
    },
  });
}

/** Null opens every period again. */
function lockPeriod(rows: ReturnType<typeof lockRows>, { body, person }: CompanyCall, at: string): JsonRecord {
  const { through, note } = body;
  if (through !== null && !isDay(through)) refuse(422, INVALID, 'Name the last day to lock.');
  // Read before the push, because the last row is the lock that stands. Rows are appended and not
  // replaced, so opening all periods adds a row with `through` null.
  const previous = lockView(rows.at(-1));
  rows.push({ through, by: person.uid, by_name: person.name, at, note: clippedOrNull(note, 191) });
  return { lock: lockView(rows.at(-1)), previous };
}

export function budgetReportRoutes(desk: Desk): void {
  const { network, budget, pilot } = desk;
  /** By the uid of the company and the year. */
  const sent = network.keep('budget-reports.sent', () => new Map<string, { at: string }>());
  /** By the key of the step. */
  const answered = network.keep(
    'budget-reports.answered',
    () => new Map<string, { row: object | null; data: unknown }>(),
  );

  function yearOf(call: CompanyCall): Year {
    pilot.requirePilot(call);
    return budget.year(call.company.uid, Number(call.param('fy')));
  }

  // The key must be built as the send route builds it, or a sent report would read as unsent.
  function reportOn(year: Year) {
    return ownerReportOf(desk, year, sent.get(`${year.companyUid}:${year.plan.body.fiscal_year}`) ?? null);
  }

  /** A key answers again what it answered, while `row` still is what stands. */
  async function once(call: CompanyCall, standing: () => object | null, take: () => unknown): Promise<unknown> {
    const key = call.headers.get('idempotency-key') ?? refuse(422, INVALID, 'The step has no key.');
    const held = answered.get(key);
    // Compared by identity. A lock repeated under key A gets its first answer while A's row is
    // still the last; once key B has locked, A's row no longer stands and A locks anew. Send and
    // export always stand at null, so their keys keep their first answer.
    if (held && held.row === standing()) return held.data;
    // If this throws, nothing is filed and the same key can be tried again. `standing` is read
    // afterwards, so that it sees the row this step has just added.
    const data = await take();
    answered.set(key, { row: standing(), data });
    return data;
  }

  network.companyRoute('GET', 'budget/:fy{[0-9]+}/report', 'member', (call) => {
    const year = yearOf(call);
    requireReader(call);
    return answerReport(call, reportOn(year));
  });

  network.companyRoute('POST', 'budget/:fy{[0-9]+}/report/send', 'member', (call) => {
    const year = yearOf(call);
    requireAdmin(call);
    return once(
      call,
      () => null,
      () => {
        // Judged inside the step, so a repeated key gets its stamp back even if the report can no
        // longer be sent.
        const { send } = reportOn(year);
        if (!send.can_send) refuse(409, 2887, send.words ?? '');
        const stamp = { at: network.nowIso() };
        sent.set(`${year.companyUid}:${year.plan.body.fiscal_year}`, stamp);
        return { sent: stamp };
      },
    );
  });

  network.companyRoute('POST', 'budget/:fy{[0-9]+}/export', 'member', (call) => {
    yearOf(call);
    requireReader(call);
    const { from, to, receipts } = call.body;
    if (!isDay(from) || !isDay(to) || from > to) refuse(422, INVALID, 'Name the first and the last day.');
    // A caller without the right to documents still gets the export, only without receipts.
    const withReceipts = receipts === true && call.can('docs.read');
    return once(
      call,
      () => null,
      () => exportAudit(desk, call.company.uid, { from, to }, withReceipts),
    );
  });

  network.companyRoute('POST', 'budget/periods/lock', 'member', (call) => {
    pilot.requirePilot(call);
    requireAdmin(call);
    // Fetched once, so that `standing` and lockPeriod look at the same array.
    const rows = lockRows(network, call.company.uid);
    return once(
      call,
      () => rows.at(-1) ?? null,
      () => lockPeriod(rows, call, network.nowIso()),
    );
  });

  network.companyRoute('GET', 'budget/:fy{[0-9]+}/maintenance', 'member', (call) =>
    withTag(call, pricedMaintenanceOf(desk, yearOf(call), call)),
  );
}
