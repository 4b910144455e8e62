/*
 * Holds each download under its guid until the person has chosen a place for it. The first event
 * supplies the suggested name, which is kept until a later event reports the end, and a completed
 * file is then offered in a save dialog.
 */
import { copyFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { CDPSession } from 'puppeteer-core';
import type { Dialogs } from '../host';
import { systemFolder } from '../os/folders';

/** A page's download lands in the holding folder, and the person is then asked where it should go. */
export async function handleDownloads(root: CDPSession, holdingFolder: string, dialogs: Dialogs): Promise<void> {
  const names = new Map<string, string>();

  async function offer(held: string, name: string): Promise<void> {
    try {
      // Only the last part of the suggested name is used, so it cannot point to another folder.
      const path = await dialogs.saveFile({ defaultPath: join(systemFolder('downloads'), basename(name)) });
      if (path) await copyFile(held, path);
    } finally {
      // The held file goes whether it was copied, declined or failed to copy.
      await rm(held, { force: true });
    }
  }

  root.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => names.set(guid, suggestedFilename));
  root.on('Browser.downloadProgress', ({ guid, state }) => {
    const name = names.get(guid);
    if (name === undefined || state === 'inProgress') return;
    names.delete(guid);
    if (state === 'completed') void offer(join(holdingFolder, guid), name);
  });
  // With allowAndName the file on disk is named by its guid, which the path above relies on. The
  // listeners are already attached, so no event is missed.
  await root.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: holdingFolder,
    eventsEnabled: true,
  });
}
