import { createHash } from 'node:crypto'

/** Id of the isolated web app. The last three bytes mark a development id without a signature. */
const ISOLATED_ID = base32(
  Buffer.concat([createHash('sha256').update('orvo workbench').digest(), Buffer.from([0, 0, 2])]),
)
export const ISOLATED_ORIGIN = `isolated-app://${ISOLATED_ID}`
/** Host name that the browser resolves to the host's local server. */
export const SHELL_HOST = 'orvo-shell.localhost'
/** Origin of the page if isolated web apps aren't supported. */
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

/** Id of an installed application in the browser: a hash with the digits a to p. */
function installedAppId(manifestId: string): string {
  const once = createHash('sha256').update(manifestId).digest()
  const hash = createHash('sha256').update(once).digest('hex').slice(0, 32)
  return hash.replace(/./g, digit => String.fromCharCode(97 + parseInt(digit, 16)))
}

export const MANIFEST_ID = `${ISOLATED_ORIGIN}/`
export const APP_ID = installedAppId(MANIFEST_ID)
/** Identifies our windows under X11 among those of the browser. */
export const WINDOW_CLASS = `crx_${APP_ID}`
