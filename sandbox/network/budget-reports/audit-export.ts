/** What the auditors get of a period: a workbook of seven sheets and, for who may read documents, a ZIP of the receipts. */
import { zipSync } from 'fflate';
import { HEADS } from '#shared/budget/heads';
import type { MoveBody } from '#shared/budget/plan/records';
import { type Placement, placeMoney } from '#shared/budget/report/placement';
import type { ExportAnswer } from '#shared/budget/service-reports/period-lock';
import { groupsOf, sumBy } from '#shared/collections';
import { addMonths, makeDay, monthOf } from '#shared/days';
import { docQzid } from '#shared/doc-qzid';
import { compareText } from '#shared/text';
import { numberOr, record, records, text } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { daysOf, type Year } from '../budget/budgets';
import { lockRows } from '../budget/locks';
import { inputOf, reportOf } from '../budget/report';
import { refuse } from '../refusals';
import type { Desk } from './owner-report';

/**
 * The limit is counted from the first day and leaves out its end: a period from 2024-01-01 may run
 * to 2025-01-31, and 2025-02-01 is refused. The refusal in exportAudit writes the 13 out by
 * itself, so the two change together.
 */
const LONGEST_MONTHS = 13;
const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

type Cell = string | number | null | undefined;
/**
 * The keys become the names of the sheets, in the order they are written. A row matches its head
 * by position alone, so a new column has to go into both at the same place.
 */
type Sheets = Record<string, { head: string[]; rows: Cell[][] }>;

/**
 * Both days belong to the period. They are compared as text, which holds only while they are
 * written year first with padded months and days.
 */
export interface Period {
  from: string;
  to: string;
}

/** Budgets, bills and advances count hundredths in every currency. */
function units(hundredths: number): number {
  // This is for the cell alone. Sums are made in whole hundredths before it, so that fractions do
  // not pile up: 12345 becomes 123.45.
  return hundredths / 100;
}

/**
 * It is worked out once for each export, so that the sheets and the ZIP read the same years and
 * the same placed money.
 */
interface Scope extends Period {
  desk: Desk;
  companyUid: string;
  years: Year[];
  placements: (Placement & { year: Year })[];
}

function scopeOf(desk: Desk, companyUid: string, { from, to }: Period): Scope {
  // A year counts as soon as one of its days falls in the period. December 2024 to February 2025
  // takes in both calendar years, and a period inside one year takes in that year alone.
  const years = desk.budget.years(companyUid).filter(({ plan }) => {
    const span = daysOf(plan.body);
    return span.from <= to && span.to >= from;
  });
  const placements = years.flatMap((year) => {
    const span = daysOf(year.plan.body);
    // Money is cut to the year's own days as well as to the period. Without the second cut, an
    // item that the inputs of two neighbouring years both held would come out twice.
    return placeMoney(inputOf(desk.budget, year))
      .filter(({ m: { date } }) => date >= from && date <= to && date >= span.from && date <= span.to)
      .map((placement) => ({ ...placement, year }));
  });
  return { desk, companyUid, from, to, years, placements };
}

function within({ from, to }: Period, time: string | null | undefined): boolean {
  // A full time is cut to its day, so that something at noon on the last day still counts. A
  // missing time becomes empty text, which sorts before every day and so falls outside.
  const day = (time ?? '').slice(0, 10);
  return day >= from && day <= to;
}

function transactions({ placements }: Scope): Cell[][] {
  // The sort makes a copy, because receiptsOf reads the same placements. Items of one day keep the
  // order they had.
  return placements
    .toSorted((one, other) => compareText(one.m.date, other.m.date))
    .flatMap(({ m: item, parts, year }) => {
      const { currency } = year.plan.body;
      const { original } = item;
      const facts = [item.date, item.kind, item.target, item.what];
      // Both cells are filled with null for money that was not foreign, so that every row has the
      // ten columns of the head.
      const abroad = original ? [units(original.minor), original.currency] : [null, null];
      // An item that was not divided over lines still gets a row with its whole amount. Without
      // this it would drop out of the sheet.
      if (parts.length === 0) return [[...facts, '', '', units(item.amount_minor), currency, ...abroad]];
      // A divided item gives one row for each part with that part's amount. The facts and the
      // original foreign amount are those of the whole item and repeat on each row.
      return parts.map((part) => {
        const line = year.lines.find(({ qzid }) => qzid === part.line)?.body.name ?? 'Outside the budget';
        return [...facts, line, part.funding, units(part.amount), currency, ...abroad];
      });
    });
}

function againstPlan({ desk, years, from, to }: Scope): Cell[][] {
  return years.flatMap((year) => {
    const { fiscal_year, start_month, currency } = year.plan.body;
    return reportOf(desk.budget, year).lines.flatMap(({ head, name, monthly_minor, monthly_paid_minor }) =>
      monthly_minor.flatMap((planned, index) => {
        // The month number may pass 12: a year that starts in month 4 reaches 13 at index 9. The
        // code counts on makeDay to carry that into January of the next year.
        const month = monthOf(makeDay(fiscal_year, start_month + index, 1));
        const paid = monthly_paid_minor[index] ?? 0;
        // Plans are held by month, so a month that the period only touches is shown whole: 15
        // March to 10 April gives all of March and all of April. The transactions are cut to the
        // day instead.
        const isAsked = month >= monthOf(from) && month <= monthOf(to);
        return isAsked ? [[month, head, name, units(planned), units(paid), currency]] : [];
      }),
    );
  });
}

function versionsAndMoves({ desk: { budget }, companyUid, years }: Scope): Cell[][] {
  return years.flatMap((year) => {
    const { fiscal_year } = year.plan.body;
    // Versions and moves are listed for the whole of each year that the period touches, whatever
    // their own dates. A version without an approval shows when it was told.
    const versions = budget.versionsOf(year).map(({ body }) => {
      const by = body.approved?.by_label ?? 'Applied within the rules';
      const at = body.approved?.at ?? body.told?.at;
      return [fiscal_year, `Version ${body.version}`, at, by, units(body.total_minor), body.reason];
    });
    // The rows are those of the whole company, so they are narrowed to the moves of this year's
    // plan.
    const moves = budget
      .rows<MoveBody>(companyUid, 'rec.budget_move')
      .filter(({ body }) => body.plan === year.plan.qzid);
    return [
      ...versions,
      ...moves.map(({ body: { state, asked, decided, amount_minor, reason } }) => {
        // A move that is still undecided shows who asked and when. Once decided, it shows who
        // decided and when.
        const by = decided?.by_label ?? asked.by_label;
        return [fiscal_year, `Move, ${state}`, decided?.at ?? asked.at, by, units(amount_minor), reason];
      }),
    ];
  });
}

function approvals(scope: Scope): Cell[][] {
  const { desk, companyUid, years } = scope;
  // Bills are not narrowed by their own dates here. What counts is the time of each approval, so a
  // bill of an earlier period shows if it was approved in this one.
  const bills = desk.bills
    .of(companyUid)
    .flatMap(({ body, approvals: given }) =>
      given.map(({ by, at }) => [at, 'Bill approved', by.name, body.money.invoice_number ?? body.payee.name]),
    );
  const proposals = years.flatMap((year) =>
    desk.budget.historyOf(year).proposals.map(({ at, by_label, note }) => [at, 'Budget proposed', by_label, note]),
  );
  const locks = lockRows(desk.network, companyUid).map(({ at, by_name, through, note }) => {
    return [at, through ? `Locked through ${through}` : 'Unlocked', by_name, note];
  });
  // The filter and the sort both read the first cell, so each of the three sources has to put its
  // time there.
  const rows = [...bills, ...proposals, ...locks].filter(([at]) => within(scope, text(at)));
  return rows.sort(([one], [other]) => compareText(text(one), text(other)));
}

function balances({ desk: { network }, companyUid }: Scope): Cell[][] {
  // The accounts and advances come from the latest state in the log and are not cut to the period.
  // The last column gives the time of a bank balance.
  const accounts = [...network.log.states(companyUid, 'account').values()].map(
    ({ account, number, currency, as_of }) => {
      // The bank's amount is already in whole units of its currency, so it is not divided as the
      // advances below are.
      const { name, amount } = record(account);
      return ['Bank', text(name) || text(number), numberOr(amount, 0), text(currency), text(as_of)];
    },
  );
  const advances = [...network.log.states(companyUid, 'apa.charter').values()].map(({ received, state, currency }) => {
    const minor = sumBy(records(received), (receipt) => numberOr(receipt.minor, 0));
    return ['APA', text(state), units(minor), text(currency) || 'EUR', null];
  });
  return [...accounts, ...advances];
}

function vat(scope: Scope): Cell[][] {
  // A bill belongs to the period by its issue date, or by the day it was entered when it has none.
  // Its lines are given the bill's currency, which the grouping below needs.
  const lines = scope.desk.bills
    .of(scope.companyUid)
    .flatMap(({ body: { money, vat: read }, createdAt }) =>
      within(scope, money.issue_date ?? createdAt)
        ? records(read?.lines).map((line) => ({ ...line, currency: text(money.currency) }) as Record<string, unknown>)
        : [],
    );
  // Rate and currency together make a group, so that euros and dollars at the same rate are never
  // added up. A line without a figure counts as 0.
  return groupsOf(lines, ({ rate, currency }) => [text(rate), text(currency)]).map((same) => {
    const [{ rate, currency }] = same;
    const total = (field: string) => units(sumBy(same, (line) => numberOr(line[field], 0)));
    return [text(rate), total('base'), total('vat'), text(currency)];
  });
}

/** Its codes are those that the company's rules name. */
function accounts({ desk: { network }, companyUid }: Scope): Cell[][] {
  const codes = record(record(network.directory.company(companyUid).rules?.budget).accounts);
  // Every head gets a row, also one without a code, whose cell stays empty.
  return HEADS.map(({ head, name }) => [head, name, text(codes[head]) || null]);
}

function sheetsOf(scope: Scope): Sheets {
  const money = ['Amount', 'Currency'];
  return {
    Transactions: {
      head: ['Day', 'Kind', 'Id', 'What', 'Line', 'Paid by', ...money, 'Original amount', 'Original currency'],
      rows: transactions(scope),
    },
    'Budget against actual': {
      head: ['Month', 'Head', 'Line', 'Budget', 'Paid', 'Currency'],
      rows: againstPlan(scope),
    },
    'Versions and moves': { head: ['Year', 'What', 'At', 'By', 'Amount', 'Reason'], rows: versionsAndMoves(scope) },
    'Approvals log': { head: ['At', 'What', 'By', 'About'], rows: approvals(scope) },
    Reconciliations: { head: ['Kind', 'Name', ...money, 'As of'], rows: balances(scope) },
    'VAT summary': { head: ['Rate', 'Net', 'VAT', 'Currency'], rows: vat(scope) },
    'Chart of accounts': { head: ['Head', 'Name', 'Code'], rows: accounts(scope) },
  };
}

async function workbookOf(scope: Scope): Promise<Uint8Array> {
  // The library is loaded only when a workbook is made, so the rest of the service starts without
  // it.
  const { default: excel } = await import('exceljs');
  const workbook = new excel.Workbook();
  for (const [name, { head, rows }] of Object.entries(sheetsOf(scope))) {
    const sheet = workbook.addWorksheet(name, { views: [{ state: 'frozen', ySplit: 1 }] });
    sheet.addRow(head).font = { bold: true };
    sheet.addRows(rows);
    // The widths come after the rows, because exceljs makes the columns as cells are added.
    sheet.columns.forEach((column) => {
      column.width = 20;
    });
  }
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

/** The files of each payment in the period, under the payment's id. */
function receiptsOf({ desk: { bills, network, vault }, companyUid, placements }: Scope): Record<string, Uint8Array> {
  const { blobs } = vault.of(companyUid);
  const documents = [...network.log.states(companyUid, 'doc').values()];
  const files = placements.flatMap(({ m: { kind, target, open } }) => {
    // Only payments have receipts here. Other placed money, such as a bill still owed, is passed
    // over.
    if (kind !== 'txn') return [];
    const linked = documents.filter(({ links }) =>
      records(links).some(({ transfer_id }) => transfer_id === open?.transferId),
    );
    const billed = bills.of(companyUid).filter(({ body }) => body.payment?.txn === target);
    // Files linked to the transfer come first, then those of the bills it paid. The first bears
    // the plain id, the second ends in -2. A file whose bytes are not in the vault is left out but
    // uses up its number.
    return [...linked, ...billed.flatMap(({ docs }) => docs)].flatMap(({ sha256, name }, index) => {
      const blob = blobs.get(text(sha256));
      const extension = /\.\w{2,5}$/.exec(text(name))?.[0] ?? '.pdf';
      // Other characters become an underscore, so that an id such as a/b:1 gives a_b_1 and makes
      // no folder inside the ZIP.
      const id = (open?.transferId ?? target).replace(/[^\w-]+/g, '_');
      return blob ? [[`${id}${index > 0 ? `-${index + 1}` : ''}${extension}`, new Uint8Array(blob.bytes)]] : [];
    });
  });
  return Object.fromEntries(files);
}

/** Each file becomes a document of the company's log, and so reaches the Records of its people. */
export async function exportAudit(
  desk: Desk,
  companyUid: string,
  period: Period,
  withReceipts: boolean,
): Promise<ExportAnswer> {
  if (period.to >= addMonths(period.from, LONGEST_MONTHS)) refuse(422, 2914, 'One file covers at most 13 months.');
  const scope = scopeOf(desk, companyUid, period);
  const { name: company } = desk.network.directory.company(companyUid);
  const label = `${company}, ${shortDayText(period.from)} – ${shortDayText(period.to)}`;

  function store(kind: string, extension: string, mime: string, bytes: Uint8Array) {
    const name = `Audit export ${label}.${extension}`;
    // The bytes go into the vault first, because their hash is both the blob that the log entry
    // points to and the source of the document's id.
    const sha256 = desk.vault.putFile(companyUid, bytes);
    // With a reading of its own, no device has it read as an invoice.
    const parsed = { documentType: 'statement', vendor: { name }, issueDate: desk.budget.today() };
    const state = {
      sha256,
      name,
      mime,
      document_type: parsed.documentType,
      vendor: name,
      parsed,
      source: 'audit_export',
    };
    desk.network.log.write(companyUid, { type: 'doc', object: docQzid(sha256), blob: sha256, state });
    return { name, kind, stored: true };
  }

  // The workbook is made and stored for every caller. The receipts are gathered only when asked
  // for, and the ZIP is built in memory in one go.
  const files = [store('xlsx', 'xlsx', XLSX, await workbookOf(scope))];
  if (withReceipts) files.push(store('zip', 'zip', 'application/zip', zipSync(receiptsOf(scope))));
  return { label, files };
}
