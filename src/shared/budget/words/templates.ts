/** The template language that the wording tables share. What is missing is a defect, so nothing here falls back. */
import { oneFullStop } from '#shared/text';
import { record } from '#shared/values';

/** Named facts: money in minor units, quantities in thousandths, shares in basis points. */
export type Facts = object;

type Inner<Table> = { [Key in keyof Table]: Table[Key] extends string | readonly unknown[] ? never : Key }[keyof Table];

/** The dotted paths of a table's templates. A list is no template. */
export type WordPath<Table> =
  | { [Key in keyof Table & string]: Table[Key] extends string ? Key : never }[keyof Table & string]
  | { [Key in Inner<Table> & string]: `${Key}.${WordPath<Table[Key]>}` }[Inner<Table> & string];

/** The dotted paths of what holds templates by key. */
export type MapPath<Table> = {
  [Key in Inner<Table> & string]: Key | `${Key}.${MapPath<Table[Key]>}`;
}[Inner<Table> & string];

/** Finds a table's entries by their dotted paths. `name` stands in the errors. */
export function lookupIn<Table extends object>(table: Table, name: string) {
  function at(path: WordPath<Table> | MapPath<Table>): unknown {
    let node: unknown = table;
    for (const key of path.split('.')) {
      if (typeof node !== 'object' || node === null || !Object.hasOwn(node, key))
        throw new Error(`${name} has no ${path}`);
      node = Reflect.get(node, key);
    }
    return node;
  }

  function word(path: WordPath<Table>): string {
    const node = at(path);
    if (typeof node !== 'string') throw new Error(`${name}: ${path} is not a template`);
    return node;
  }

  return { at, word };
}

const PLACEHOLDER = /\{([a-z0-9_]+)(?::([a-z0-9_]+))?\}/g;

/** Puts each fact in the place of `{name}` or `{name:format}`. `owner` stands in the error for a missing one. */
export function fillTemplate(
  owner: string,
  template: string,
  facts: Facts,
  render: (format: string, value: unknown) => string,
): string {
  const filled = template.replace(PLACEHOLDER, (_placeholder, name: string, format: string | undefined) => {
    if (!Object.hasOwn(facts, name)) throw new Error(`${owner}: "${template}" needs ${name}`);
    return render(format ?? '', record(facts)[name]);
  });
  return oneFullStop(filled);
}
