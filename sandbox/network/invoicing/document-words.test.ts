/*
 * Checks the translated invoice texts against the English ones: each must name the same
 * placeholders and, once filled in, leave no brace and not end in two full stops.
 */
import { expect, test } from 'vitest';
import { fill0250 } from '#shared/budget/words/screen-formats';
import { isKeyOf } from '#shared/values';
import { INVOICE_DOCUMENT_WORDS } from './document-words';

test('each language has the same texts with the same facts, and can write them', () => {
  const facts = { on: '2026-10-23', at: '2026-10-23T08:00:00Z', by: '2026-10-23', due_on: '2026-12-14' };
  const factsOf = (template: string) => [...template.matchAll(/\{(\w+)/g)].map(([, name = '']) => name).sort();
  const { en, ...others } = INVOICE_DOCUMENT_WORDS;
  for (const [language, words] of Object.entries(others)) {
    for (const [key, template] of Object.entries(words)) {
      const names = factsOf(template);
      // A key that English lacks makes the expected value false, which no list of names equals, so
      // the test fails there too.
      expect(names, `${language} ${key}`).toEqual(isKeyOf(key, en) && factsOf(en[key]));
      // Placeholders without a sample day or time get 1.
      const all = Object.fromEntries(names.map((name) => [name, isKeyOf(name, facts) ? facts[name] : 1]));
      expect(fill0250(template, all, 'EUR', 'UTC', language)).not.toMatch(/[{}]|\.\.$/);
    }
  }
  expect(fill0250(others.fr.quote_by, { by: '2026-10-23' }, 'EUR', 'UTC', 'fr')).toBe(
    'Merci de nous adresser votre devis avant le 23 oct. 2026.',
  );
});
