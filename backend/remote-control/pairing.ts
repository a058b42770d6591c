/*
 * Checks how devices prove who they are. A new device shows that it knows the secret of a link by
 * an HMAC over nonce, origin and its public key, and a known one signs a text made from nonce,
 * origin and its id. Both proofs depend on the nonce, so one that was made for another nonce
 * fails.
 */
import {
  createHmac,
  createPublicKey,
  type JsonWebKey,
  type KeyObject,
  randomBytes,
  timingSafeEqual,
  verify,
} from 'node:crypto'
import {
  type DeviceKey,
  pairingText,
  type RemoteClient,
  signInText,
} from '@shared/remote-control/handshake.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

const LINK_MS = 5 * 60_000
const MAX_TRIES = 5
const MAX_TEXT = 40

/** The secret in a pairing link. A single device can be added with it. */
export class PairingSecret {
  readonly expiresAtMs = Date.now() + LINK_MS
  private readonly bytes = randomBytes(16)
  private tries = 0

  get text(): string {
    return this.bytes.toString('base64url')
  }
  get isOpen(): boolean {
    return Date.now() < this.expiresAtMs && this.tries < MAX_TRIES
  }
  isProvenBy(proof: string, nonce: string, origin: string, key: DeviceKey): boolean {
    if (!this.isOpen) return false
    // Counted before comparing, so a right proof uses up a try too. After the fifth, isOpen is
    // false.
    this.tries++
    const wanted = createHmac('sha256', this.bytes)
      .update(pairingText(nonce, origin, key))
      .digest()
    const given = Buffer.from(proof, 'base64')
    // timingSafeEqual throws if the lengths differ, so they are compared first.
    return given.length === wanted.length && timingSafeEqual(given, wanted)
  }
}

function toPublicKey({ x, y }: DeviceKey): KeyObject {
  // Throws if x and y are no point on the curve, which readDeviceKey relies on.
  return createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y } as JsonWebKey, format: 'jwk' })
}
/** Reads the public key of a device. Null if it isn't valid. */
export function readDeviceKey(value: unknown): DeviceKey | null {
  if (!isPlainRecord(value) || typeof value.x !== 'string' || typeof value.y !== 'string') return null
  const key = { x: value.x, y: value.y }
  try {
    toPublicKey(key)
    return key
  } catch {
    return null
  }
}
/** Reads what a device says about itself. Unusual characters are removed, because the text is shown to the person. */
export function readClient(value: unknown): RemoteClient {
  const text = (part: unknown) =>
    typeof part === 'string'
      ? part
          .replace(/[^\p{L}\p{N} ._-]/gu, '')
          .slice(0, MAX_TEXT)
          .trim()
      : ''
  const { browser, os } = isPlainRecord(value) ? value : {}
  // Spreading an empty text adds nothing, so a name without usable characters leaves out its
  // field.
  return { ...(text(browser) && { browser: text(browser) }), ...(text(os) && { os: text(os) }) }
}
export function isSignedBy(
  { id, key }: { id: string; key: DeviceKey },
  signature: string,
  nonce: string,
  origin: string,
): boolean {
  const signed = Buffer.from(signInText(nonce, origin, id))
  // This format is r and s joined, as Web Crypto signs. Node would otherwise expect DER.
  const by = { key: toPublicKey(key), dsaEncoding: 'ieee-p1363' } as const
  return verify('sha256', signed, by, Buffer.from(signature, 'base64'))
}
