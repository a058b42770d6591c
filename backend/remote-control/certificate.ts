import {
  createPrivateKey,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
  X509Certificate,
} from 'node:crypto'
import { isIPv4 } from 'node:net'

function tlv(tag: number, ...parts: Uint8Array[]): Buffer {
  const body = Buffer.concat(parts)
  const { length } = body
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255]
  return Buffer.concat([Buffer.from([tag, ...size]), body])
}
const sequence = (...parts: Uint8Array[]) => tlv(0x30, ...parts)
const objectId = (hex: string) => tlv(6, Buffer.from(hex, 'hex'))
const integer = (bytes: Uint8Array) => tlv(2, bytes)
const bits = (unused: number, bytes: Uint8Array) => tlv(3, Buffer.from([unused]), bytes)
/** Writes a date. From 2050 on, certificates use another type for it. */
function time(date: Date): Buffer {
  const digits = date.toISOString().replace(/[-:T]|\.\d+/g, '')
  return date.getUTCFullYear() < 2050
    ? tlv(0x17, Buffer.from(digits.slice(2)))
    : tlv(0x18, Buffer.from(digits))
}
const nameOf = (common: string) =>
  sequence(tlv(0x31, sequence(objectId('550403'), tlv(0x0c, Buffer.from(common)))))
const TRUE = tlv(1, Buffer.from([255]))
const extension = (id: string, isCritical: boolean, value: Uint8Array) =>
  sequence(objectId(id), ...(isCritical ? [TRUE] : []), tlv(4, value))
const ECDSA_SHA256 = sequence(objectId('2a8648ce3d040302'))

const DNS = 0x82
const ADDRESS = 0x87
const bytesOf = (address: string) => Buffer.from(address.split('.').map(Number))
const range = (address: string, mask: string) =>
  sequence(tlv(ADDRESS, Buffer.concat([bytesOf(address), bytesOf(mask)])))
/** Limits the authority to addresses in private networks, in case somebody steals its key. */
const HOME_NETWORK = sequence(
  tlv(
    0xa0,
    sequence(tlv(DNS, Buffer.from('local'))),
    range('10.0.0.0', '255.0.0.0'),
    range('172.16.0.0', '255.240.0.0'),
    range('192.168.0.0', '255.255.0.0'),
    range('127.0.0.0', '255.0.0.0'),
    // Allows only a single IPv6 address, and so excludes all others.
    sequence(tlv(ADDRESS, Buffer.concat([Buffer.alloc(15), Buffer.from([1]), Buffer.alloc(16, 255)]))),
  ),
)

const DAY_MS = 86_400_000
const AUTHORITY_DAYS = 3650
/** How long a server's certificate is valid. Phones refuse longer periods. */
const SERVER_DAYS = 397

export interface Certificate {
  cert: string
  key: string
}

function issue(
  common: string,
  days: number,
  extensions: Uint8Array[],
  issuer?: { name: string; key: KeyObject },
): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const serial = Buffer.concat([Buffer.from([1]), randomBytes(15)])
  const body = sequence(
    tlv(0xa0, integer(Buffer.from([2]))),
    integer(serial),
    ECDSA_SHA256,
    nameOf(issuer?.name ?? common),
    sequence(time(new Date(Date.now() - DAY_MS)), time(new Date(Date.now() + days * DAY_MS))),
    nameOf(common),
    publicKey.export({ type: 'spki', format: 'der' }),
    tlv(0xa3, sequence(...extensions)),
  )
  const der = sequence(body, ECDSA_SHA256, bits(0, sign('sha256', body, issuer?.key ?? privateKey)))
  return {
    cert: new X509Certificate(der).toString(),
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
  }
}

/**
 * Makes a certificate authority. The person can install it on a phone, which then trusts this computer under each of its
 * addresses.
 */
export function makeAuthority(): Certificate {
  return issue(`Orvo on this computer ${randomBytes(3).toString('hex')}`, AUTHORITY_DAYS, [
    extension('551d13', true, sequence(TRUE)),
    extension('551d0f', true, bits(1, Buffer.from([6]))),
    extension('551d1e', true, HOME_NETWORK),
  ])
}

export function makeServerCertificate(names: readonly string[], authority: Certificate): Certificate {
  const alternatives = names.map(name =>
    isIPv4(name) ? tlv(ADDRESS, bytesOf(name)) : tlv(DNS, Buffer.from(name)),
  )
  const { subject } = new X509Certificate(authority.cert)
  const issuer = { name: subject.replace(/^CN=/, ''), key: createPrivateKey(authority.key) }
  return issue(
    names[0]!,
    SERVER_DAYS,
    [
      extension('551d13', true, sequence()),
      extension('551d0f', true, bits(7, Buffer.from([0x80]))),
      extension('551d25', false, sequence(objectId('2b06010505070301'))),
      extension('551d11', false, sequence(...alternatives)),
    ],
    issuer,
  )
}

/** Long enough that nobody can make another certificate that begins alike, and short enough to compare by eye. */
const SHOWN_BYTES = 8
/** Returns the beginning of a certificate's fingerprint, which browsers show as well. */
export const beginOfFingerprint = ({ cert }: Certificate): string =>
  new X509Certificate(cert).fingerprint256.split(':').slice(0, SHOWN_BYTES).join(' ')

/**
 * Tells if a certificate can still be used: it is valid for this address, and for at least another month. It may have an earlier name
 * of the computer. On macOS that changes with the network, and the phone would have to accept a new certificate each time.
 */
export function isServing({ cert }: Certificate, address: string): boolean {
  const known = new X509Certificate(cert)
  return Date.parse(known.validTo) > Date.now() + 30 * DAY_MS && known.checkIP(address) !== undefined
}
