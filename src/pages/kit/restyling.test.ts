/** The browser restyles a whole page at each change of it if a rule reaches unnamed elements through `:has()`: `.a:has(.b) > *`. */
import { globSync, readFileSync } from 'node:fs';
import { transform } from 'esbuild';
import { expect, test } from 'vitest';

/**
 * Takes a bracket pair with up to two more levels nested in it.
 */
const IN_BRACKETS = /\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)/g;

/** The selectors of a stylesheet, each written out in full. */
async function selectorsOf(css: string): Promise<string[]> {
  // Nesting is flattened first, because the head of a nested rule says nothing about its
  // ancestors.
  const { code } = await transform(css, { loader: 'css', supported: { nesting: false } });
  const heads = [...code.matchAll(/^\s*([^@{}]+)\{/gm)].map(([, head = '']) => head.replace(/\s+/g, ' ').trim());
  return heads.flatMap((head) => {
    const brackets = head.match(IN_BRACKETS) ?? [];
    const restored = (part: string) => part.replace(/§/g, () => brackets.shift() ?? '');
    // With the brackets hidden, a comma splits whole selectors: ".a:is(.b, .c), .d" gives two and
    // not three. The brackets go back in reading order.
    return head.replace(IN_BRACKETS, '§').split(',').map(restored);
  });
}

/**
 * The last compound is what a rule styles. For ".a:has(> .b) > *" that is "*", which has no class,
 * id, attribute or tag name, and an ancestor has ":has", hence true.
 */
function restylesAll(selector: string): boolean {
  const compounds = selector
    .replace(IN_BRACKETS, '§')
    .trim()
    .split(/\s*[\s>+~]\s*/);
  const target = compounds.pop() ?? '';
  const isNamed = /[.#[]|^[a-z]/.test(target) || /:(?:is|where)§/.test(target);
  return compounds.some((compound) => compound.includes(':has§')) && !isNamed;
}

test('no rule makes the browser restyle the whole page at each change', async () => {
  expect(['.a:has(> .b) > *', '#a:has(.b) > :has(#c)', '.a:has(.b) > .c', '.a > :has(.b)'].map(restylesAll)).toEqual([
    ...[true, true, false, false],
  ]);
  const sheets = globSync('src/pages/**/*.css').map((path) => readFileSync(path, 'utf8'));
  const selectors = (await Promise.all(sheets.map(selectorsOf))).flat();
  // An empty glob would let the last check pass with nothing looked at.
  expect(selectors.length).toBeGreaterThan(1000);
  expect(selectors.filter(restylesAll)).toEqual([]);
});
