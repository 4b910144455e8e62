import type { Operations, Sender } from '#bridge/operations';
import { getSettings, getWalletLayout, setSettings, setWalletLayout } from '#core/store/settings';
import type { Settings, WalletLayout } from '#shared/settings';
import { record, text } from '#shared/values';
import { host } from './host';
import { logsDir } from './log';
import { rendererLog } from './page-log';
import { renderQrSvg } from './qr';
import { checkForUpdates } from './updater';

export const appOperations = {
  // Payments can no longer be switched off, whatever an older version stored.
  getSettings: () => Object.assign(getSettings(), { payments_enabled: true }),
  setSettings: (_sender: Sender, change: Partial<Settings>) => setSettings(record(change)),
  walletGetLayout: (_sender: Sender, id: number) => getWalletLayout(Number(id)),
  walletSetLayout: (_sender: Sender, id: number, layout: Partial<WalletLayout>) => setWalletLayout(Number(id), layout),

  aboutCheckUpdates: () => checkForUpdates(true),
  logsOpenFolder: async () => {
    const folder = logsDir();
    if (folder) await host().shell.openPath(folder);
  },
  rendererLog: (_sender: Sender, level: 'info' | 'warn', tag: string, message: string, id?: number) =>
    rendererLog(level, tag, message, id),

  qrSvg: (_sender: Sender, content: string, options?: { level?: 'M' | 'H' }) =>
    renderQrSvg(text(content), { level: text(record(options).level) }),
} satisfies Operations;
