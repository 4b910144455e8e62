/** The rules of every printed page. The faces are added when it is printed. */
import { ACCENT } from './vocabulary';

/**
 * Not part of PAGE_CSS, so a document that prints on A4 has to add it to its own rules, as the VAT
 * return does. The margins leave 210 − 2 × 12 = 186mm for the content, about 703px.
 */
export const A4_CSS = '@page { size: A4 portrait; margin: 12mm; }';

/**
 * The custom properties on `:root` are used by the sheets below and by the statement sheet, so a
 * renamed one must be renamed there too; an unknown variable raises no error. Order counts between
 * rules of equal weight: `.mono` stands after `.sub`, so a cell with both classes is 0.92 × 9.5 =
 * 8.74px, not 8px. Cards need at least 150px each: four with their gaps take 630px of the 703px an
 * A4 page leaves, and a fifth wraps.
 */
const BASE_CSS = `
:root { --accent: ${ACCENT}; --ink: #1c1c1e; --dim: #6b6b70; --rule: #e3e0e1; --wash: #f8f5f6;
  --good: #14753f; --bad: #b3261e; --warn: #8a5a00; }
* { box-sizing: border-box; }
html { font-family: -apple-system, 'Helvetica Neue', Arial, sans-serif; }
body { margin: 0; color: var(--ink); font-size: 9.5px; line-height: 1.45; font-weight: 450;
  overflow-wrap: break-word; text-rendering: geometricPrecision; }
b { font-weight: 600; }
section { margin-top: 22px; }
h2 { margin: 0 0 4px; color: var(--accent); font-size: 15px; font-weight: 400; break-after: avoid; }
.new-page { break-before: page; }
.new-page > section:first-child { margin-top: 0; }
.keep { break-inside: avoid; }
.note { margin-bottom: 6px; color: var(--dim); font-size: 8.5px; }
table + .note, .kv + table, .note + .keep, .hero + .sum-grid { margin-top: 10px; }
h2 + .note { break-after: avoid; }
.label, th { color: var(--dim); font-size: 7.5px; font-weight: 600; letter-spacing: 0.07em; text-transform: uppercase; }
.sub, .small { font-size: 8px; }
.sub, .dim { color: var(--dim); }
.sub { font-weight: 450; }
.good { color: var(--good); }
.bad { color: var(--bad); }
.mono { font-family: ui-monospace, Menlo, 'DejaVu Sans Mono', monospace; font-size: 0.92em; }
.nowrap { white-space: nowrap; }
.unit { color: var(--dim); font-size: 9px; font-weight: 500; }
.tag { display: inline-block; padding: 1px 4px 0; border: 0.5px solid currentColor; border-radius: 3px; color: var(--accent);
  font-size: 6.5px; font-weight: 600; letter-spacing: 0.05em; text-transform: uppercase; vertical-align: 1px; }
.kv { display: grid; grid-template-columns: max-content minmax(0, 1fr); gap: 3px 14px; margin: 0; }
.kv dt { color: var(--dim); }
.kv dd { margin: 0; }
.cards { display: flex; flex-wrap: wrap; gap: 10px; break-inside: avoid; }
.card { flex: 1 1 0; min-width: 150px; padding: 10px 12px; background: var(--wash); border-radius: 6px; }
.figure { font-size: 16px; font-weight: 600; white-space: nowrap; }
.qr { display: block; width: 100%; color: inherit; line-height: 0; text-decoration: none; }
.qr svg { display: block; width: 100%; }
.row-qr { width: 40px; }
`;

/**
 * The cover columns are `minmax(0, 1fr)` rather than `1fr`, because a plain `1fr` column grows to
 * fit its longest word and would squeeze the other party. `pre-line` keeps the line breaks inside
 * a party's text but collapses runs of spaces. In a detail row the label never shrinks, so a long
 * value is what wraps.
 */
const HEAD_CSS = `
.masthead { display: flex; justify-content: space-between; align-items: center; gap: 24px; padding-bottom: 12px;
  border-bottom: 1.5px solid var(--accent); text-align: right; }
.masthead img { height: 34px; }
.masthead h1 { margin: 0; font-size: 18px; font-weight: 400; line-height: 1.25; }
.wordmark { color: var(--accent); font-size: 20px; font-weight: 600; text-align: left; }
.doc-ref { color: var(--dim); letter-spacing: 0.03em; }
.cover { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 36px; margin-top: 18px; }
.cover .label { margin-bottom: 5px; }
.party-name { margin-bottom: 2px; font-size: 14px; font-weight: 600; }
.party-line { margin-bottom: 4px; white-space: pre-line; }
.party-kv span, .detail span { color: var(--dim); }
.detail { display: flex; justify-content: space-between; gap: 16px; padding: 3px 0; border-top: 0.5px solid var(--rule); }
.detail span { flex: none; }
.detail b { text-align: right; }
`;

/**
 * `table-header-group` repeats the column heads on each page that a long table reaches. The break
 * rules keep a group row with the row after it, and a total, subtotal or aside with the row before
 * it, so a total does not open a page alone. A section that directly holds a `.sum-grid` stays
 * whole unless the grid is also `.by-country`. All of these are requests: what is taller than a
 * page still splits.
 */
const TABLE_CSS = `
table { width: 100%; border-collapse: collapse; }
caption { padding: 4px 6px 0; font-size: 10.5px; font-weight: 600; text-align: left; break-after: avoid; }
thead { display: table-header-group; }
tr { break-inside: avoid; }
th, td { padding: 4px 6px; text-align: left; vertical-align: top; }
th { border-bottom: 1px solid var(--ink); vertical-align: bottom; }
td { border-bottom: 0.5px solid var(--rule); }
.num { text-align: right; white-space: nowrap; font-variant-numeric: tabular-nums; }
tr.group { break-after: avoid; }
tr.total, tr.subtotal, tr.aside, table + .note { break-before: avoid; }
tr.group td { background: var(--wash); color: var(--accent); font-weight: 600; }
tr.total td { border-top: 1px solid #a9a5a7; font-weight: 700; }
tr.subtotal td { color: var(--dim); }
tr.aside td { border-bottom: 0; color: var(--dim); font-size: 8px; }
tr.empty td { padding: 12px 6px; color: var(--dim); }
tr.reclaimable td { color: var(--good); font-weight: 600; }
section:has(> .sum-grid:not(.by-country)) { break-inside: avoid; }
.sum-grid table { margin-bottom: 10px; table-layout: fixed; break-inside: avoid; }
`;

/**
 * `.vp` starts its own page, so whatever precedes it needs no break at its end. A fingerprint has
 * no spaces to wrap at, hence `overflow-wrap: anywhere`. The issuer text uses `pre-wrap`, which
 * keeps runs of spaces as well as line breaks.
 */
const CLOSING_CSS = `
.vp { break-before: page; max-width: 520px; margin: 0 auto; padding-top: 56px; text-align: center; }
.vp-title { margin-top: 10px; color: var(--accent); font-size: 25px; }
.vp-lead { margin-bottom: 20px; color: var(--dim); font-size: 11px; }
.vp-text { margin-bottom: 9px; font-size: 10px; line-height: 1.6; }
.vp-code { display: grid; justify-items: center; margin: 24px 0; }
.vp-code > div { margin-bottom: 14px; }
.vp-fingerprint { margin: 20px 0; padding: 10px 14px; background: var(--wash); border-radius: 6px; }
.vp-fingerprint .mono { margin-top: 3px; font-size: 10px; overflow-wrap: anywhere; }
.vp-facts { display: flex; justify-content: center; gap: 36px; }
.vp-sign-off { margin-top: 32px; }
.vp-issuer { margin-top: 28px; padding-top: 10px; border-top: 0.5px solid var(--rule); color: var(--dim);
  font-size: 8px; white-space: pre-wrap; }
`;

/**
 * Rules of equal weight are settled by position, so the order of these parts matters, and a
 * document's own sheet must come after them to win. For instance, the 52px `.row-qr` of the
 * statement sheet replaces the 40px one only when it follows.
 */
export const PAGE_CSS = BASE_CSS + HEAD_CSS + TABLE_CSS + CLOSING_CSS;
