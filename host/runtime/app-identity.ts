import { createHash } from 'node:crypto'

/** The page's address in the isolated form. The last three bytes mark a development identity without a signature. */
export const ISOLATED_ID = base32(
  Buffer.concat([createHash('sha256').update('orvo workbench').digest(), Buffer.from([0, 0, 2])]),
)
export const ISOLATED_ORIGIN = `isolated-app://${ISOLATED_ID}`
/** Under this name the browser finds the server of the desktop layer. */
export const SHELL_HOST = 'orvo-shell.localhost'
/** The page's address in the plain form. */
export const PLAIN_ORIGIN = 'https://orvo-app.localhost'

function base32(bytes: Buffer): string {
  const letters = 'abcdefghijklmnopqrstuvwxyz234567'
  let bits = 0
  let value = 0
  let text = ''
  for (const byte of bytes) {
    value = (value << 8) | byte
    for (bits += 8; bits >= 5; bits -= 5) text += letters[(value >>> (bits - 5)) & 31]
    value &= (1 << bits) - 1
  }
  return bits ? text + letters[(value << (5 - bits)) & 31] : text
}

/** The id under which the browser keeps an installed application: each half byte a letter from a to p. */
function installedAppId(manifestId: string): string {
  const once = createHash('sha256').update(manifestId).digest()
  const hash = createHash('sha256').update(once).digest('hex').slice(0, 32)
  return hash.replace(/./g, digit => String.fromCharCode(97 + parseInt(digit, 16)))
}

export const MANIFEST_ID = `${ISOLATED_ORIGIN}/`
export const APP_ID = installedAppId(MANIFEST_ID)
/** By which a desktop under X11 tells our windows from others of the browser. */
export const WINDOW_CLASS = `crx_${APP_ID}`
