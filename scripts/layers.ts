/** Who may import whom. */
import { isBuiltin } from 'node:module';
import { posix } from 'node:path';

/** The first pattern that fits a path, given without its extension, names its layer. */
const LAYERS = {
  shared: /^src\/shared\//,
  pages: /^src\/pages\//,
  core: /^src\/core\//,
  'host interface': /^src\/host\/host$/,
  preload: /^src\/preload$/,
  host: /^src\/host\//,
  wire: /^src\/bridge\/(wire|long-lists|channels|families)$/,
  'page bridge': /^src\/bridge\/(page-bridge|conversions)$/,
  'core bridge': /^src\/bridge\//,
  main: /^src\/main$/,
  sandbox: /^sandbox\//,
  tools: /^(testing|e2e|bench|scripts)\//,
};

type Layer = keyof typeof LAYERS | 'node';

/** Beside itself and `shared`. `types` may be imported with `import type` only. Tools may import anything. */
const RULES: Partial<Record<Layer, { values: Layer[]; types?: Layer[] }>> = {
  shared: { values: [] },
  pages: { values: ['page bridge'], types: ['core', 'core bridge'] },
  core: { values: ['node', 'host interface', 'core bridge'] },
  'host interface': { values: [] },
  host: { values: ['node', 'host interface', 'wire'] },
  preload: { values: ['host', 'host interface', 'wire', 'page bridge'] },
  wire: { values: [] },
  'page bridge': { values: ['wire'], types: ['core bridge'] },
  'core bridge': { values: ['core', 'host interface', 'wire'] },
  main: { values: ['node', 'core', 'host', 'host interface'] },
  sandbox: { values: ['node'] },
};

const STATIC_IMPORT = /^(?:import|export)\s+(type\s)?(?:[^'";]*?\sfrom\s+)?['"]([^'"]+)['"]/gm;
const DYNAMIC_IMPORT = /(typeof )?\bimport\(\s*['"]([^'"]+)['"]/g;

function layerOf(path: string): Layer | undefined {
  const names = Object.keys(LAYERS) as (keyof typeof LAYERS)[];
  return names.find((name) => LAYERS[name].test(path.replace(/\.ts$/, '')));
}

export function importsOf(source: string): { specifier: string; typeOnly: boolean }[] {
  const imports = [...source.matchAll(STATIC_IMPORT), ...source.matchAll(DYNAMIC_IMPORT)];
  return imports.map(([, typeMark, specifier = '']) => ({ specifier, typeOnly: typeMark !== undefined }));
}

/** What the specifier names, from the project's root. Undefined for a package. */
export function pathOf(file: string, specifier: string): string | undefined {
  if (specifier.startsWith('.')) return posix.join(posix.dirname(file), specifier);
  if (!specifier.startsWith('#')) return undefined;
  const path = specifier.slice(1);
  return layerOf(path) ? path : `src/${path}`;
}

/** Undefined for a package. */
function importedLayer(file: string, specifier: string): Layer | undefined {
  if (isBuiltin(specifier)) return 'node';
  const path = pathOf(file, specifier);
  return path === undefined ? undefined : layerOf(path);
}

/** One sentence for each import that the file may not make. A test may import anything. */
export function layerBreaches(file: string, source: string): string[] {
  const layer = layerOf(file);
  if (!layer) return [`${file}: lies in no layer.`];
  const rule = RULES[layer];
  if (!rule || file.endsWith('.test.ts')) return [];

  return importsOf(source).flatMap(({ specifier, typeOnly }) => {
    const target = importedLayer(file, specifier);
    if (!target || target === layer || target === 'shared' || rule.values.includes(target)) return [];
    if (!rule.types?.includes(target)) return [`${file}: ${layer} may not import ${target} (${specifier}).`];
    return typeOnly ? [] : [`${file}: ${layer} may only "import type" from ${target} (${specifier}).`];
  });
}
