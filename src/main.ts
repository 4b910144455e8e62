import { setHost } from '#core/app/host';
import { launch } from '#core/app/startup';
import { createChromiumHost } from '#host/chromium';

setHost(createChromiumHost(import.meta.dirname));
void launch();
