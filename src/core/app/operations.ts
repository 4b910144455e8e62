import type { Operations, Sender } from '#bridge/operations';
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { logsDir } from '#core/base/log';
import { renderQrSvg } from '#core/base/qr';
import { refreshCompanies } from '#core/company/roster';
import { getSettings, getWalletLayout, setSettings, setWalletLayout } from '#core/store/settings';
import { checkForUpdates, updateRequired } from '#core/updater';
import { DEFAULT_SETTINGS, type Settings, type WalletLayout } from '#shared/settings';
import { clip } from '#shared/text';
import { idOf, isKeyOf, isPresent, isRecord, type JsonRecord, record, text } from '#shared/values';
import { rendererLog } from './page-log';

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : typeof value);

/** Reading costs the companies money, and has operations of its own. The features keep more under keys that no page knows. */
const isForPages = (key: string) => isKeyOf(key, DEFAULT_SETTINGS) && !key.startsWith('reader_');

/** A setting takes only a value of the kind that its default has, or none. */
function settingsChange(sent: unknown): JsonRecord {
  for (const [key, value] of Object.entries(record(sent))) {
    if (!isForPages(key)) throw new Error(`"${clip(key, 60)}" is not a setting that can be changed here.`);
    const isMisfit =
      isKeyOf(key, DEFAULT_SETTINGS) && isPresent(value) && kindOf(value) !== kindOf(DEFAULT_SETTINGS[key]);
    if (isMisfit) throw new Error(`The setting "${key}" cannot take that value.`);
  }
  return record(sent);
}

/** The features keep copies of a company's figures under keys of their own, and not everyone at this Mac may see those. */
function forPages(settings: Settings): Settings {
  const own = Object.entries(settings).filter(([key]) => isKeyOf(key, DEFAULT_SETTINGS));
  return { ...DEFAULT_SETTINGS, ...Object.fromEntries(own) };
}

function saveWalletLayout(mcId: number, layout: Partial<WalletLayout>): void {
  if (!isRecord(layout)) throw new Error('That is not an order of accounts and cards.');
  setWalletLayout(mcId, layout);
}

export const appOperations = {
  // Payments can no longer be switched off, whatever an older version stored.
  getSettings: () => ({ ...forPages(getSettings()), payments_enabled: true }),
  setSettings: (_sender: Sender, change: Partial<Settings>) => forPages(setSettings(settingsChange(change))),
  walletGetLayout: (_sender: Sender, id: number) => getWalletLayout(idOf(id)),
  walletSetLayout: (_sender: Sender, id: number, layout: Partial<WalletLayout>) => saveWalletLayout(idOf(id), layout),

  /** The notice that an update is required may have been overtaken, so its button also asks whether one still is. */
  aboutCheckUpdates() {
    if (updateRequired().required) background('[updater] asking for the minimum version', refreshCompanies);
    checkForUpdates(true);
  },
  logsOpenFolder: async () => {
    const folder = logsDir();
    if (folder) await host().shell.openPath(folder);
  },
  rendererLog: (_sender: Sender, level: 'info' | 'warn', tag: string, message: string, id?: number) =>
    rendererLog(level, tag, message, id),

  qrSvg: (_sender: Sender, content: string, options?: { level?: 'M' | 'H' }) =>
    renderQrSvg(text(content), { level: text(record(options).level) }),
} satisfies Operations;
