/** Hands a file to the system. Its sender chose its name, and the system runs what is named like a program. */
import { extname } from 'node:path';
import { host } from '#core/base/host';
import { MIME_BY_EXTENSION } from './files';

const OTHER_DOCUMENT_EXTENSIONS = ['.heif', '.tif', '.tiff', '.txt', '.csv', '.xlsx', '.docx'];

/** A file that is not of a known document type is only shown in its folder. */
export function openDocumentFile(path: string, how: 'preview' | 'openPath' = 'preview'): Promise<void> {
  const extension = extname(path).toLowerCase();
  const isDocument = MIME_BY_EXTENSION.has(extension) || OTHER_DOCUMENT_EXTENSIONS.includes(extension);
  return host().shell[isDocument ? how : 'showInFolder'](path);
}
