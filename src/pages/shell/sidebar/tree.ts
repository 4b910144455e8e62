/** The order of the companies in the sidebar, owned ones under their owner. */
import { type LinkRecord, relOf, resolve } from '#shared/company/relations';
import type { OrderRecord } from './order';

export interface TreeCompany {
  id: number;
  uid: string | null;
  label: string;
  kind: string | null;
}

export interface TreeLine<Company> {
  company: Company;
  depth: number;
  shareBp: number | null;
  /** The key under which the person's order of the siblings is kept. */
  level: string;
  /** The companies among which this one can be moved, itself included. */
  siblings: number[];
}

type Order = Pick<OrderRecord, 'levels' | 'view' | 'recent'>;

const TOP_LEVEL = '0';

function byName(left: TreeCompany, right: TreeCompany): number {
  return left.label.localeCompare(right.label);
}

export function ordered<Company extends TreeCompany>(list: readonly Company[], level: string, order: Order): Company[] {
  const openedAt = ({ id }: Company) => order.recent[id] ?? 0;
  if (order.view === 'recent') return list.toSorted((a, b) => openedAt(b) - openedAt(a) || byName(a, b));
  const saved = order.levels[level] ?? [];
  if (order.view === 'az' || saved.length === 0) return list.toSorted(byName);
  const place = ({ id }: Company) => (saved.includes(id) ? saved.indexOf(id) : saved.length);
  return list.toSorted((a, b) => place(a) - place(b) || a.id - b.id);
}

/** For each owner, the share it holds of each company that it owns. */
function ownership(companies: readonly TreeCompany[], relations: readonly LinkRecord[]) {
  const owned = new Map<number, Map<number, number | null>>();
  for (const relation of relations) {
    const owner = companies.find(({ id }) => id === relation.managedClientId);
    const link = relOf(relation.body);
    if (link?.kind !== 'owns' || !owner || owner.kind === 'personal') continue;
    const child = resolve(relation, companies);
    if (!child || child === owner) continue;
    const shares = owned.get(owner.id) ?? new Map<number, number | null>();
    if (!shares.has(child.id)) owned.set(owner.id, shares.set(child.id, link.shareBp));
  }
  return owned;
}

/** Every company once: personal accounts apart, the person's own first, then the others. */
export function companyTree<Company extends TreeCompany>(
  companies: readonly Company[],
  relations: readonly LinkRecord[],
  order: Order,
  ownPersonalUid: string | null = null,
): { personal: TreeLine<Company>[]; others: TreeLine<Company>[] } {
  const owned = ownership(companies, relations);
  const drawn = new Set<number>();

  function linesOf(
    list: Company[],
    level: string,
    depth: number,
    shares?: Map<number, number | null>,
  ): TreeLine<Company>[] {
    const siblings = list.map(({ id }) => id);
    return list.flatMap((company) => {
      if (drawn.has(company.id)) return [];
      drawn.add(company.id);
      const held = owned.get(company.id);
      const key = String(company.id);
      const children = ordered(
        companies.filter(({ id }) => held?.has(id)),
        key,
        order,
      );
      const line = { company, depth, level, siblings, shareBp: shares?.get(company.id) ?? null };
      return [line, ...linesOf(children, key, depth + 1, held)];
    });
  }

  const roots = companies.filter(({ id }) => ![...owned.values()].some((shares) => shares.has(id)));
  const isOwn = ({ uid }: Company) => Number(uid !== null && uid === ownPersonalUid);
  const people = roots.filter(({ kind }) => kind === 'personal').sort((a, b) => isOwn(b) - isOwn(a) || byName(a, b));
  const personal = linesOf(people, TOP_LEVEL, 0).map((line) => ({ ...line, siblings: [] }));
  const topLevel = (list: readonly Company[]) =>
    linesOf(
      ordered(
        list.filter(({ id }) => !drawn.has(id)),
        TOP_LEVEL,
        order,
      ),
      TOP_LEVEL,
      0,
    );
  // What is left after the roots are companies that own each other in a loop.
  return { personal, others: [...topLevel(roots), ...topLevel(companies)] };
}
