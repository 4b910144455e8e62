/** What each kind of list holds, and what its lines become. */
import { randomUUID } from 'node:crypto';
import { withFigures } from '#shared/budget/engine/phasing';
import { DEPARTMENTS, HEADS } from '#shared/budget/heads';
import { lineBody } from '#shared/budget/plan/bodies';
import { getOrCreate, sum } from '#shared/collections';
import { isDay } from '#shared/days';
import { DOCUMENT_LANGUAGES } from '#shared/provisioning/document-languages';
import { PAY_BY } from '#shared/provisioning/order/rules';
import { CAT_WORDS, KINDS } from '#shared/provisioning/vocabulary';
import { typedMinor } from '#shared/typed-amount';
import { isPresent, oneOf } from '#shared/values';
import { jobBody, newRecordId } from '../../maintenance/records';
import type { Books } from '../books';
import { countPlace } from '../stock';
import { type Cells, MONTH_FIELDS, plainName } from './table';

/**
 * One row that has passed the checks in judge. A category of null means that the cell was blank or
 * that this kind of list has no categories, since a word that was not recognised keeps its line
 * out.
 */
export interface ImportLine {
  cells: Cells;
  category: string | null;
}

/**
 * The two methods depend on each other: problemOf is asked about each row first, and apply gets
 * only rows for which it answered null. So apply may read null from a number as an empty cell,
 * wherever problemOf has checked that field.
 */
export interface Importer {
  fields: readonly string[];
  /** What the field "category" may hold. */
  categories: readonly { category: string; name: string }[];
  /** Why a line cannot be taken, if it cannot. */
  problemOf(cells: Cells, books: Books): string | null;
  apply(lines: readonly ImportLine[], books: Books): void;
}

type Named = 'prov.item' | 'prov.location' | 'prov.supplier';

/**
 * Reads a sign and zero as well as plain amounts, always with two decimals, as in EUR. The markup
 * of a supplier goes through it too: 12.5 percent becomes 1250 basis points.
 */
function minorOf(written: string): number | null {
  return typedMinor(written, 'EUR', { allowZero: true, allowSign: true });
}

/**
 * Thousandths, with a comma or a point as the decimal mark: "1,5" gives 1500, and "1.000" is one,
 * not a thousand. An empty cell, a sign or a fourth decimal gives null. Rounding is needed because
 * 1.005 * 1000 falls just short of 1005 in floating point.
 */
function milliOf(written: string): number | null {
  return /^\d{1,9}([.,]\d{1,3})?$/.test(written) ? Math.round(Number(written.replace(',', '.')) * 1000) : null;
}

/**
 * Turns a written word into the form of a code, so that "Front Office" can match front_office.
 */
function keyOf(written: string): string {
  return plainName(written).replaceAll(' ', '_');
}

function unreadable(cells: Cells, fields: readonly string[], read: (written: string) => number | null): string | null {
  // Empty cells are passed over before reading, because the readers answer null for them as well.
  // Only the first bad field, in the order given, is reported.
  const field = fields.find((each) => cells(each) !== '' && read(cells(each)) === null);
  return field ? `“${cells(field)}” is not a number` : null;
}

/**
 * Names are compared without case, accents and punctuation. If two records share such a name, the
 * later one in the list is the one found.
 */
function byName<Type extends Named>(books: Books, type: Type) {
  return new Map(books.all(type).map((row) => [plainName(row.body.name), row]));
}

/** Answers the id of the record of a name, and makes one for a name that is new. */
function finder(books: Books, type: Exclude<Named, 'prov.item'>): (name: string) => string | null {
  // The records are read once, when the finder is made, so one finder has to serve a whole run.
  const known = byName(books, type);
  return (name) => {
    if (name === '') return null;
    const row = known.get(plainName(name)) ?? books.add(type, { name });
    // Remembers a record just made, so that "Bar store" and "bar Store" in one file lead to a
    // single new record.
    known.set(plainName(name), row);
    return row.qzid;
  };
}

/** A line for a name that is known changes that record, and an empty cell leaves its field as it is. */
function upsert(books: Books, type: Named, lines: readonly ImportLine[], fieldsOf: (line: ImportLine) => object): void {
  const known = byName(books, type);
  for (const line of lines) {
    const name = line.cells('name');
    // Drops the empty values, as otherwise the spread below would overwrite held fields with null
    // or "".
    const given = Object.entries(fieldsOf(line)).filter(([, value]) => isPresent(value) && value !== '');
    const held = known.get(plainName(name));
    // The order of the spreads matters: held fields first, then what the file gives, then the name
    // as the file spells it.
    const body = { ...held?.body, ...Object.fromEntries(given), name };
    // The map takes the new row, so a later line with the same name builds on this one instead of
    // adding a second record.
    known.set(plainName(name), held ? books.put(type, held.qzid, body) : books.add(type, body));
  }
}

const catalogue: Importer = {
  fields:
    'name dept category unit pack_size pack_unit par_min par_max location supplier last_price currency ean part_no maker'.split(
      ' ',
    ),
  categories: Object.entries(CAT_WORDS).map(([category, name]) => ({ category, name })),
  problemOf(cells) {
    if (cells('name') === '') return 'it has no name';
    // Only the numbers can stop a line here. An unknown category is caught in judge, and a
    // department that is not in DEPARTMENTS just leaves that field alone.
    return (
      unreadable(cells, ['pack_size', 'par_min', 'par_max'], milliOf) ?? unreadable(cells, ['last_price'], minorOf)
    );
  },
  apply(lines, books) {
    // Made once, outside the callback, so that all lines share the places and suppliers added on
    // the way.
    const [placeOf, supplierOf] = [finder(books, 'prov.location'), finder(books, 'prov.supplier')];
    upsert(books, 'prov.item', lines, ({ cells, category }) => {
      // Null stands for an empty cell here, as problemOf has refused anything unreadable. A pack
      // size of 2,5 is read as 2500 and stored as 2.5, while the par levels stay in thousandths.
      const [min_milli, max_milli, pack] = ['par_min', 'par_max', 'pack_size'].map((field) => milliOf(cells(field)));
      // An empty price gives null and so keeps the held price. A price without a currency is taken
      // as EUR.
      const minor = minorOf(cells('last_price'));
      return {
        dept: oneOf(keyOf(cells('dept')), DEPARTMENTS),
        cat: category,
        unit: cells('unit').toLowerCase(),
        pack: pack ? { size: pack / 1000, unit: cells('pack_unit') || cells('unit') } : null,
        par: isPresent(min_milli ?? max_milli) ? { min_milli, max_milli } : null,
        location: placeOf(cells('location')),
        supplier: supplierOf(cells('supplier')),
        last_price: minor === null ? null : { minor, currency: cells('currency').toUpperCase() || 'EUR' },
        ean: cells('ean'),
        part: cells('part_no'),
        maker: cells('maker'),
      };
    });
  },
};

const stock: Importer = {
  fields: ['item', 'location', 'qty'],
  categories: [],
  problemOf(cells, books) {
    // Items are never made from a stock list, unlike places, so the catalogue has to hold them
    // before the stock is checked.
    if (!byName(books, 'prov.item').has(plainName(cells('item')))) return `“${cells('item')}” is not in the catalogue`;
    if (cells('location') === '') return 'it has no place';
    // A blank quantity is a problem here, as milliOf gives null for it, but a zero is a valid
    // count.
    return milliOf(cells('qty')) === null ? 'it has no quantity' : null;
  },
  apply(lines, books) {
    const [items, placeOf] = [byName(books, 'prov.item'), finder(books, 'prov.location')];
    // Groups by the id of the place and not by its spelling, so differently written names of one
    // place are counted together. The fallback is there for the type: problemOf has refused lines
    // without a place.
    for (const [place, rows] of Map.groupBy(lines, ({ cells }) => placeOf(cells('location')) ?? '')) {
      // Lines for the same item in the same place are added up: 2 and 1,5 give a count of 3500.
      const byItem = Map.groupBy(rows, ({ cells }) => items.get(plainName(cells('item')))?.qzid ?? '');
      const counted = [...byItem].map(([item, ofItem]) => ({
        item,
        counted_milli: sum(ofItem.map(({ cells }) => milliOf(cells('qty')) ?? 0)),
      }));
      // One call for each place, with each item in it once.
      countPlace(books, place, counted, 'opening');
    }
  },
};

const suppliers: Importer = {
  fields: ['name', 'type', 'ports', 'email', 'whatsapp', 'language', 'terms', 'currency', 'markup_pct', 'vat_id'],
  categories: [],
  problemOf: (cells) => (cells('name') === '' ? 'it has no name' : null),
  apply: (lines, books) =>
    upsert(books, 'prov.supplier', lines, ({ cells }) => {
      // Splits on commas, semicolons and slashes, so "Palma; Ibiza / Mahon" gives three ports. An
      // empty cell gives null, which upsert drops, so the held list stays.
      const listed = (field: string) => (cells(field) ? cells(field).split(/\s*[,;/]\s*/) : null);
      return {
        types: listed('type')?.flatMap((type) => oneOf(keyOf(type), KINDS) ?? []),
        ports: listed('ports'),
        email: cells('email'),
        whatsapp: cells('whatsapp'),
        language: oneOf(keyOf(cells('language')), DOCUMENT_LANGUAGES),
        terms: oneOf(keyOf(cells('terms')), PAY_BY),
        currency: cells('currency').toUpperCase(),
        markup_bp: minorOf(cells('markup_pct')),
        vat_id: cells('vat_id'),
      };
    }),
};

/**
 * Takes the last draft in the order in which the budget lists its years, or undefined if there is
 * none. The check and the run both ask here, so they pick by the same rule.
 */
function draftYear({ office, company }: Books) {
  return office.budget.years(company.uid).findLast(({ plan }) => plan.body.status === 'draft');
}

const budget: Importer = {
  fields: ['line', 'category', 'estimate', ...MONTH_FIELDS],
  categories: HEADS.filter(({ method }) => method && method !== 'reserve').map(({ head, name }) => ({
    category: head,
    name,
  })),
  problemOf(cells, books) {
    // This holds for the whole list: without a draft every line has this problem and none is
    // taken.
    if (!draftYear(books)) return 'there is no draft budget to take it';
    // Either of the two is enough, so a line may come with only a category.
    if (cells('line') === '' && cells('category') === '') return 'it has no name';
    return unreadable(cells, ['estimate', ...MONTH_FIELDS], minorOf);
  },
  apply(lines, books) {
    const year = draftYear(books);
    // Reached when no line was taken for want of a draft, as apply is then still called with an
    // empty list.
    if (!year) return;
    const { qzid: plan, body: planned } = year.plan;
    const { fiscal_year, kind, start_month } = planned;
    // Puts the months in the order of the fiscal year. With start_month 4 it runs from April to
    // December, then January to March, so that position 0 is the first month of the plan.
    const months = [...MONTH_FIELDS.slice(start_month - 1), ...MONTH_FIELDS.slice(0, start_month - 1)];
    const rows = lines.map(({ cells, category: head }) => {
      const monthly_minor = months.map((month) => minorOf(cells(month)) ?? 0);
      // Monthly figures win over the estimate: 100 in one month and 50 in another give 15000 for
      // the year, whatever the estimate says. If the months add up to zero, the estimate is spread
      // over the year.
      const money = sum(monthly_minor)
        ? ({ method: 'monthly', monthly_minor, annual_minor: sum(monthly_minor) } as const)
        : ({ method: 'annual_spread', annual_minor: minorOf(cells('estimate')) ?? 0 } as const);
      const body = lineBody({ plan, fiscal_year, kind, head, name: cells('line'), ...money });
      // Compares with the name that lineBody has settled on, not with the cell. A match keeps its
      // id and is overwritten, and another line gets a new id.
      const held = year.lines.find((line) => plainName(line.body.name) === plainName(body.name));
      return { qzid: held?.qzid ?? `qz:rec:${randomUUID()}`, body };
    });
    // The figures are worked out over all imported rows together, before the first one is written.
    for (const { qzid, body } of withFigures(rows, planned)) {
      books.office.budget.write(books.company.uid, 'rec.budget_line', qzid, body);
    }
  },
};

/**
 * Digits only, seven at most. A decimal, a sign or an empty cell gives null.
 */
function wholeOf(written: string): number | null {
  return /^\d{1,7}$/.test(written) ? Number(written) : null;
}

/**
 * Shared by the list of fields and by the check, so a count added here is also checked as a whole
 * number.
 */
const MAINTENANCE_COUNTS = ['every_hours', 'every_months', 'last_done_hours'];

const maintenance: Importer = {
  fields: ['equipment', 'system', 'job', ...MAINTENANCE_COUNTS, 'last_done_on', 'estimate', 'line'],
  categories: [],
  problemOf(cells) {
    if (cells('job') === '') return 'it names no job';
    if (cells('last_done_on') !== '' && !isDay(cells('last_done_on'))) return `“${cells('last_done_on')}” is not a day`;
    return unreadable(cells, MAINTENANCE_COUNTS, wholeOf) ?? unreadable(cells, ['estimate'], minorOf);
  },
  apply(lines, books) {
    // Ids by plain name. getOrCreate adds new equipment to this map, so that several jobs for one
    // new machine share its record.
    const units = new Map(books.all('rec.equipment').map(({ qzid, body }) => [plainName(body.name), qzid]));
    for (const { cells } of lines) {
      const unit = { name: cells('equipment'), system: keyOf(cells('system')), confirmed: true };
      // A function and not a value, so that equipment is written only when its name is not known
      // yet.
      const addUnit = () => books.put('rec.equipment', newRecordId(), unit).qzid;
      // A job without equipment is allowed and gets null. The cell "line" has to hold the exact
      // code of a head, and anything else falls back to P09.
      const job = jobBody(cells('job'), minorOf(cells('estimate')) ?? 0, {
        equipment: unit.name ? getOrCreate(units, plainName(unit.name), addUnit) : null,
        every: { hours: wholeOf(cells('every_hours')), months: wholeOf(cells('every_months')) },
        last_done: { hours: wholeOf(cells('last_done_hours')), on: cells('last_done_on') || null },
        head: HEADS.find(({ head }) => head === cells('line'))?.head ?? 'P09',
      });
      // Each line adds a record under a new id. No existing job is looked up or changed, unlike in
      // upsert.
      books.put('rec.maint', newRecordId(), job);
    }
  },
};

/**
 * The keys are the kinds that the route accepts. Each also needs its entry in IMPORT_ABILITY,
 * which the route reads by the same key.
 */
export const IMPORTERS = { catalogue, stock, suppliers, budget, maintenance };
