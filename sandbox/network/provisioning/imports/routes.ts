/** Importing a list: a check that changes nothing, then a run that applies exactly that check. */
import { randomUUID } from 'node:crypto';
import { unique } from '#shared/collections';
import { IMPORT_ABILITY } from '#shared/provisioning/vocabulary';
import { plural } from '#shared/text';
import { isKeyOf, type JsonRecord, record, text } from '#shared/values';
import type { CompanyCall } from '../../network';
import { refuse } from '../../refusals';
import { Books, type Office } from '../books';
import { IMPORTERS, type Importer, type ImportLine } from './importers';
import { type Cells, plainName, readTable } from './table';

/**
 * What a check leaves behind for the run: the file it read and the choice of columns, with the
 * company and kind they belong to.
 */
interface Checked {
  companyUid: string;
  kind: string;
  file: string;
  mapping: JsonRecord;
}

/** The file's own word for it, by code or by name; else what the person chose for that word. */
function categoryOf({ categories }: Importer, written: string, chosen: JsonRecord): string | null {
  // A choice counts only under the exact word from the file, and then stands in place of that
  // word.
  const wanted = isKeyOf(written, chosen) ? text(chosen[written]) : written;
  // Compares plain names, so case and accents do not matter for a code or a name.
  const found = categories.find((each) => [each.category, each.name].map(plainName).includes(plainName(wanted)));
  return found?.category ?? null;
}

function judge(importer: Importer, books: Books, rows: Cells[], chosen: JsonRecord) {
  return rows.map((cells, index) => {
    // For a list without categories the word stays empty, so that none of its lines counts as
    // unknown.
    const written = importer.categories.length > 0 ? cells('category') : '';
    const category = categoryOf(importer, written, chosen);
    const problem = importer.problemOf(cells, books);
    return {
      cells,
      category,
      written,
      isUnknown: written !== '' && category === null,
      problem: problem && `Line ${index + 2}: ${problem}`,
    };
  });
}

export function importRoutes(office: Office): void {
  const { network, vault, pilot } = office;
  // Holds the open checks by the import_uid that was handed out, so that they outlast a single
  // request.
  const checks = network.keep('network.import-checks', () => new Map<string, Checked>());

  function checkOf({ body, company }: CompanyCall): Checked {
    const asked = { companyUid: company.uid, kind: text(body.kind), file: text(body.file) };
    // Anything but an explicit false is a dry run, so a request that leaves the flag out changes
    // nothing.
    if (body.dry_run !== false) return { ...asked, mapping: record(body.mapping) };
    const check = checks.get(text(body.import_uid));
    // An import_uid that is not known gives undefined here and fails the first comparison. The
    // company is compared too, so a check made in one company cannot be run in another.
    const isSame = check?.companyUid === asked.companyUid && check.kind === asked.kind && check.file === asked.file;
    return isSame ? check : refuse(409, 2883, 'This is not the file that was checked.');
  }

  network.companyRoute('POST', 'imports', 'member', async (call) => {
    pilot.requirePilot(call);
    const { kind, dry_run, import_uid, categories } = call.body;
    // Has to come before the lookups below, which use the kind as a key.
    if (!isKeyOf(kind, IMPORTERS)) refuse(422, 2882, 'This kind of list is not imported.');
    if (!call.can(IMPORT_ABILITY[kind])) refuse(403, 2095, 'Your role in this company does not allow this.');
    const importer: Importer = IMPORTERS[kind];
    const check = checkOf(call);
    const blob = vault.of(call.company.uid).blobs.get(check.file) ?? refuse(422, 2882, 'The file is not stored.');
    // The column choices come from the check, so those sent along with a real run are ignored.
    const { columns, rows } = await readTable(blob.bytes, importer.fields, check.mapping).catch(() =>
      refuse(422, 2882, 'The file cannot be read.'),
    );

    const books = new Books(office, call.company.uid, call.person.uid);
    // The category choices are not kept with the check. They come from this request, so the run
    // has to send them again.
    const judged = judge(importer, books, rows, record(categories));
    // A blank category does not keep a line out, only a word that was not recognised.
    const taken: ImportLine[] = judged.filter((line) => !line.problem && !line.isUnknown);
    const left_out = judged.length - taken.length;
    const unknown = unique(judged.filter((line) => line.isUnknown).map((line) => line.written));
    const answer = {
      columns,
      categories: importer.categories,
      not_recognised: unknown.map((value) => ({ value, what: 'category' })),
      problems: judged.flatMap((line) => line.problem ?? []),
      summary: `${plural(taken.length, 'line')}${left_out > 0 ? ` · ${left_out} left out` : ''}`,
    };
    if (dry_run !== false) {
      const checkUid = randomUUID();
      // Stored only once the file has proved readable.
      checks.set(checkUid, check);
      return { ...answer, import_uid: checkUid, lines: judged.map((line) => ({ category_text: line.written })) };
    }
    // The check is deleted after the lines are applied. It can be used once, but it is still there
    // if applying throws.
    importer.apply(taken, books);
    checks.delete(text(import_uid));
    return { ...answer, import_uid, applied: true, lines: taken.length, left_out };
  });
}
