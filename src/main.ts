/*
 * Puts the Chromium host in place before launching the app.
 */
import { launch } from '#core/app/launch';
import { setHost } from '#core/base/host';
import { createChromiumHost } from '#host/chromium';

setHost(createChromiumHost(import.meta.dirname));
void launch();
