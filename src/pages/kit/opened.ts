/** Forms of things that others may change while the form is open. Only what the person changed may be saved. */
import { stableStringify } from '#shared/stable-json';
import { isPresent, type JsonRecord, record } from '#shared/values';

/** The names of the fields that hold something else than at first. A form may change its lists in place. */
function touchedIn(read: () => object): () => ReadonlySet<string> {
  const written = () => Object.entries(read()).map(([name, value]) => [name, stableStringify(value)] as const);
  const shown = new Map(written());
  return () => new Set(written().flatMap(([name, value]) => (value === shown.get(name) ? [] : name)));
}

/**
 * What a form sends of a row. `read` answers what the fields hold:
 *
 *     const values = sinceOpened(employee, () => ({ phone: phone.value, iban: iban.value }));
 *     await bridge.payrollEmployeeSave(mcId, { id: employee?.id, ...values() });
 *
 * The core saves only what differs from `opened`, which is the row as the form was opened with it, and null for a new one. So
 * a field that nobody touched goes back as it came, and not as the form shows it. Where the row had nothing, what the form
 * proposes counts as chosen.
 */
export function sinceOpened<Typed extends object>(row: object | null, read: () => Typed) {
  const came = record(row);
  const touched = touchedIn(read);
  return () => {
    const typed = read();
    const names = Object.keys(typed);
    const changed = touched();
    const asItCame = (kept: string[]): JsonRecord => Object.fromEntries(kept.map((name) => [name, came[name]]));
    const untouched = names.filter((name) => isPresent(came[name]) && !changed.has(name));
    return { ...typed, ...asItCame(untouched), opened: row && asItCame(names) };
  };
}

/** For what the network service keeps: it leaves alone what it is not sent. */
export function onlyTouched<Typed extends object>(read: () => Typed): () => Partial<Typed> {
  const touched = touchedIn(read);
  return () => {
    const typed: Partial<Typed> = read();
    const names = touched();
    for (const name in typed) if (!names.has(name)) delete typed[name];
    return typed;
  };
}
