/** The order of the core, and of the pages: a run-time import points down or stays in its tier, and no files form a circle. */
import { importsOf, pathOf } from './layers';

/** The folders of each root, from the lowest tier up. The features share one, and have no order. */
const TIERS: Record<string, string[][]> = {
  'src/core': [
    ['base'],
    ['store'],
    ['identity', 'network', 'updater'],
    ['sharing'],
    [
      'ai',
      'ai-jobs',
      'archive',
      'bank',
      'budget',
      'cash',
      'company',
      'documents',
      'import',
      'invoicing',
      'ledger',
      'payments',
      'payroll',
      'provisioning',
      'reconcile',
      'statements',
      'vat',
      'vessel',
    ],
    ['sync'],
    ['app', 'ask', 'homes', 'sign-in'],
  ],
  'src/pages': [
    ['kit'],
    ['charts', 'navigation'],
    ['companies'],
    [
      'account',
      'bank',
      'budget',
      'cash',
      'company',
      'company-rules',
      'first-budget',
      'fleet-budget',
      'import',
      'invoicing',
      'ledger',
      'payments',
      'payroll',
      'people',
      'provisioning',
      'sync',
      'tax',
      'vessel',
    ],
    ['homes', 'ask'],
    ['shell', 'gallery'],
  ],
};

/** The bridge has no tier, but a circle could pass through it. */
const CHECKED = /^src\/(core|pages|bridge)\/.*(?<!\.test)\.ts$/;

/** For each file, the files that it loads. */
type Graph = Map<string, string[]>;

/** The file's folder, and its tier, counted from 1; 0 for a folder in none. Undefined outside the core and the pages. */
function placeOf(file: string): { folder: string; tier: number } | undefined {
  const [folder = '', root = '', name = ''] = /^(src\/[^/]+)\/([^/]+)/.exec(file) ?? [];
  const tiers = TIERS[root];
  return tiers && { folder, tier: tiers.findIndex((folders) => folders.includes(name)) + 1 };
}

function tierOf(file: string): number {
  return placeOf(file)?.tier ?? 0;
}

function runTimeGraph(sources: ReadonlyMap<string, string>): Graph {
  const files = new Map([...sources].filter(([file]) => CHECKED.test(file)));
  const graph: Graph = new Map();
  for (const [file, source] of files) {
    const paths = importsOf(source).flatMap(({ specifier, typeOnly }) =>
      typeOnly ? [] : (pathOf(file, specifier) ?? []),
    );
    const targets = paths.flatMap(
      (path) => [path, `${path}.ts`, `${path}/index.ts`].find((each) => files.has(each)) ?? [],
    );
    graph.set(file, [...new Set(targets)]);
  }
  return graph;
}

function pointsUp(file: string, target: string): boolean {
  return tierOf(file) > 0 && tierOf(target) > tierOf(file);
}

/** The shortest chain of imports that leads from the file back to it, with the file at both ends. */
function circleThrough(start: string, graph: Graph): string[] | undefined {
  const chains = new Map([[start, [start]]]);
  for (const [file, chain] of chains) {
    for (const target of graph.get(file) ?? []) {
      if (target === start) return [...chain, start];
      if (!chains.has(target)) chains.set(target, [...chain, target]);
    }
  }
  return undefined;
}

/** One wrong import can close hundreds of circles, so only the shortest are told, and no two that share an import. */
function circlesOf(graph: Graph): string[][] {
  const circles = [...graph.keys()].map((file) => circleThrough(file, graph)).filter((circle) => circle !== undefined);
  const told = new Set<string>();
  return circles
    .toSorted((a, b) => a.length - b.length)
    .filter((circle) => {
      const imports = circle.slice(1).map((target, index) => `${circle[index]} ${target}`);
      const isNew = !imports.some((each) => told.has(each));
      if (isNew) for (const each of imports) told.add(each);
      return isNew;
    });
}

/** One sentence for each breach of the order, given every source by its path. Tests and types are exempt. */
export function tierBreaches(sources: ReadonlyMap<string, string>): string[] {
  const graph = runTimeGraph(sources);
  const breaches = new Set<string>();
  for (const [file, targets] of graph) {
    const place = placeOf(file);
    if (place?.tier === 0) breaches.add(`${place.folder}: lies in no tier. Give it one in scripts/tiers.ts.`);
    const { up = [], allowed = [] } = Object.groupBy(targets, (target) => (pointsUp(file, target) ? 'up' : 'allowed'));
    for (const target of up) {
      breaches.add(`${file}: tier ${tierOf(file)} may not import tier ${tierOf(target)} (${target}).`);
    }
    // The circles that an upward import closes would only repeat it.
    graph.set(file, allowed);
  }
  return [...breaches, ...circlesOf(graph).map((circle) => `A circle of imports: ${circle.join('\n  → ')}`)];
}
