/** The maker's download server: a signed feed for each edition and channel, and the file that it names. */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { Hono } from 'hono';
import { DOWNLOADS_URL } from '#shared/addresses';
import { LABELS } from '#shared/labels';
import type { StandIn } from './frame/stand-in';

interface Publication {
  version: string;
  content?: string;
  /** Plays an attacker: signs with another key, signs for another edition, or serves other bytes than were signed. */
  forge?: 'signature' | 'edition' | 'content';
}

export interface Updates {
  /** What an app must have as `TOLVIK_UPDATE_KEY` to trust this feed. */
  publicKey: string;
  publish(publication: Publication): void;
}

export function updatesStandIn(): StandIn<Updates> {
  const makerKeys = generateKeyPairSync('ed25519');
  let latest: Publication = { version: '0.0.0' };
  const content = (): string => latest.content ?? `release ${latest.version}`;

  function feed(edition: string, channel: string) {
    const { version, forge } = latest;
    const url = `${DOWNLOADS_URL}/${edition}/${channel}/files/${edition}-${version}.zip`;
    const size = Buffer.byteLength(content());
    const sha256 = createHash('sha256').update(content()).digest('hex');
    const signedEdition = forge === 'edition' ? 'another' : edition;
    const message = [LABELS.updateFeed, signedEdition, channel, version, url, size, sha256].join('|');
    const { privateKey } = forge === 'signature' ? generateKeyPairSync('ed25519') : makerKeys;
    return {
      version,
      url,
      size,
      sha256,
      signature: sign(null, Buffer.from(message), privateKey).toString('base64url'),
    };
  }

  const routes = new Hono()
    .get('/:edition/:channel/latest.json', (c) => c.json(feed(c.req.param('edition'), c.req.param('channel'))))
    .get('/:edition/:channel/files/:name', (c) => {
      const file = Buffer.from(latest.forge === 'content' ? [...content()].reverse().join('') : content());
      const from = /^bytes=(\d+)-$/.exec(c.req.header('range') ?? '')?.[1];
      if (from === undefined) return c.body(file);
      const span = `bytes ${from}-${file.length - 1}/${file.length}`;
      return c.body(file.subarray(Number(from)), 206, { 'content-range': span });
    });

  return {
    hosts: [new URL(DOWNLOADS_URL).host],
    routes,
    handle: {
      publicKey: makerKeys.publicKey.export({ format: 'jwk' }).x ?? '',
      publish(publication) {
        latest = publication;
      },
    },
  };
}
