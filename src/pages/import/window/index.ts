/** The window in which an export of another platform is gone through, from its file to the company's Records. */
import './window.css';
import { bridge } from '#pages/kit/bridge';
import { initCutWords } from '#pages/kit/cut-words';
import { initModalKeys } from '#pages/kit/modal-keys';
import { confirmLeaving } from '#pages/kit/sheets/ask';
import { readStored } from '#pages/kit/storage';
import { initTheme } from '#pages/kit/theme';
import { toastError } from '#pages/kit/toast';
import { initUnsaved } from '#pages/kit/unsaved';
import { paintFiles } from './files';
import { createPage } from './frame';
import { paintLines } from './lines';
import { installLineKeys } from './lines/keys';
import { followFirstBank } from './lines/open';
import { LAST_COMPANY, paintSource } from './source';
import { paintSync } from './sync';

/** The company that the window was opened for, else the one chosen last, else the first. */
function firstCompany(companies: readonly { id: number }[]): number | null {
  const wanted = [new URLSearchParams(location.search).get('mc'), readStored(LAST_COMPANY)].map(Number);
  const known = wanted.find((id) => companies.some((company) => company.id === id));
  return known ?? companies[0]?.id ?? null;
}

export async function startImportPage(): Promise<void> {
  initTheme();
  initModalKeys();
  initUnsaved(confirmLeaving);
  initCutWords();
  const page = createPage({ source: paintSource, lines: paintLines, files: paintFiles, sync: paintSync });
  const { state } = page;
  installLineKeys(page);
  async function readCompanies(): Promise<void> {
    state.companies = await bridge.importCompanies().catch((error) => {
      toastError(error);
      return state.companies;
    });
  }
  bridge.onComplianceChanged(() => followFirstBank(page));
  bridge.onImportDone(() => {
    // A window that was closed since may have begun it.
    if (state.step === 'sync' && !state.busy) page.paint();
  });
  bridge.onImportFocus(async (mcId) => {
    // The company may be newer than the window.
    await readCompanies();
    if (state.step !== 'source' || state.session) return;
    const isKnown = state.companies.some(({ id }) => id === mcId);
    state.mcId = isKnown ? mcId : (state.mcId ?? firstCompany(state.companies));
    page.paint();
  });
  await readCompanies();
  state.mcId = firstCompany(state.companies);
  page.paint();
}
