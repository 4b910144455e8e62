/** What a bank, company or cash book statement adds to the rules of every page. */
export const STATEMENT_CSS = `
.dot { display: inline-block; width: 6px; height: 6px; margin-right: 5px; border-radius: 1.5px; }
.panel { padding: 10px 12px; border: 0.5px solid #cfcbcd; border-radius: 6px; break-inside: avoid; }
.panel-head, .panel-foot { display: flex; justify-content: space-between; align-items: baseline; gap: 12px; }
.panel-head { margin-bottom: 6px; font-size: 10.5px; }
.panel-foot, .funding-hint { margin-top: 7px; padding-top: 6px; border-top: 0.5px solid var(--rule); }
.funding { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 10px; padding-right: 1px; }
.funding-hint { color: var(--dim); font-size: 8px; white-space: pre-line; }

.category-block { margin-top: 16px; break-inside: avoid; }
.category-block .note { margin: 6px 0 0; }
.category-block .panel { margin: 10px 1px 0 0; }
.category-head { margin-bottom: 6px; }
.category-head b { margin-right: 4px; font-size: 12px; }
.bar-row { display: grid; grid-template-columns: 160px 1fr 84px 40px; align-items: center; gap: 0 10px; padding: 3px 0; }
.bar-row .sub { grid-column: 1 / -1; padding-left: 11px; }
.bar-track { background: var(--wash); }
.bar-track div { height: 7px; border-radius: 0 2px 2px 0; }

.ledger { table-layout: fixed; }
.ledger th:nth-child(1) { width: 11.5%; }
.ledger th:nth-child(2) { width: 19%; }
.ledger th:nth-child(3) { width: 32%; }
.ledger th:nth-child(5) { width: 13%; }
.marks { display: flex; flex-wrap: wrap; align-items: center; gap: 2px 3px; margin-top: 2px; }
.tag.dim { color: var(--dim); }
.pill { max-width: 100%; padding: 0 5px; border-radius: 3px; background: #f3e4ea; color: var(--accent); font-size: 7.5px;
  font-weight: 600; }
.pill.light { background: #f1f0f0; color: var(--dim); font-weight: 500; }
.codes { display: flex; gap: 14px; margin-top: 5px; color: var(--dim); font-size: 6px; letter-spacing: 0.05em; }
.row-qr { width: 52px; margin-bottom: 2px; }
.register td { padding-block: 6px; }
.legend { margin-top: 8px; }
`;
