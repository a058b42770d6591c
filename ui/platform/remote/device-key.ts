import {
  type DeviceKey,
  type Greeting,
  pairingText,
  type RemoteClient,
  signInText,
} from '@shared/remote-control/handshake.ts'

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256' }
const STORE = 'own'
const DEVICE = 'device'
interface StoredDevice {
  id: string
  key: CryptoKey
  publicKey: DeviceKey
}

const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error!))
  })
async function use<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const opening = indexedDB.open('orvo-remote', 1)
  opening.addEventListener('upgradeneeded', () => opening.result.createObjectStore(STORE))
  const database = await settled(opening)
  try {
    return await settled(work(database.transaction(STORE, mode).objectStore(STORE)))
  } finally {
    database.close()
  }
}

const toBase64 = (bytes: ArrayBuffer) => btoa(String.fromCharCode(...new Uint8Array(bytes)))
const fromBase64Url = (text: string) =>
  Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), sign => sign.charCodeAt(0))
const toBytes = (text: string) => new TextEncoder().encode(text)

/** Returns the names of the browser and the system. The person who accepts this device at the computer sees them. */
function describeClient(): RemoteClient {
  const find = (names: readonly (readonly [RegExp, string])[]) =>
    names.find(([sign]) => sign.test(navigator.userAgent))?.[1]
  const browser = find([
    [/Edg/, 'Edge'],
    [/Firefox|FxiOS/, 'Firefox'],
    [/Chrom|CriOS/, 'Chrome'],
    [/Safari/, 'Safari'],
  ])
  const os = find([
    [/Android/, 'Android'],
    [/iPhone|iPad/, 'iOS'],
    [/Mac OS/, 'macOS'],
    [/Windows/, 'Windows'],
    [/Linux/, 'Linux'],
  ])
  return { ...(browser && { browser }), ...(os && { os }) }
}

/** The key with which this device proves who it is. It is created in the browser, and can't be read out of it. */
export class DeviceIdentity {
  private own: Omit<StoredDevice, 'id'> | undefined

  /**
   * Creates the message with which the device introduces itself to the computer. `secret` comes from a pairing link. Without one,
   * a device that isn't paired can only ask for access.
   */
  async greet(nonce: string, secret: string | null, mayAsk: boolean): Promise<Greeting | null> {
    const origin = location.origin
    const known = await this.find()
    if (known && !secret) {
      const text = toBytes(signInText(nonce, origin, known.id))
      const signature = await crypto.subtle.sign({ name: 'ECDSA', hash: 'SHA-256' }, known.key, text)
      return { device: known.id, signature: toBase64(signature) }
    }
    if (!secret && !mayAsk) return null
    const { publicKey: key } = (this.own = known ?? (await makeKey()))
    const client = describeClient()
    if (!secret) return { ask: { key, client } }
    const hmac = { name: 'HMAC', hash: 'SHA-256' }
    const mac = await crypto.subtle.importKey('raw', fromBase64Url(secret), hmac, false, ['sign'])
    const proof = await crypto.subtle.sign(hmac, mac, toBytes(pairingText(nonce, origin, key)))
    return { pair: { key, proof: toBase64(proof), client } }
  }
  find(): Promise<StoredDevice | undefined> {
    return use('readonly', store => store.get(DEVICE))
  }
  /** Stores the id that the computer has assigned to this device. */
  async keep(id: string): Promise<void> {
    const { own } = this
    this.own = undefined
    if (own) await use('readwrite', store => store.put({ ...own, id } satisfies StoredDevice, DEVICE))
  }
  async forget(): Promise<void> {
    await use('readwrite', store => store.delete(DEVICE))
  }
}
async function makeKey(): Promise<Omit<StoredDevice, 'id'>> {
  const pair = await crypto.subtle.generateKey(ALGORITHM, false, ['sign', 'verify'])
  const { x, y } = await crypto.subtle.exportKey('jwk', pair.publicKey)
  return { key: pair.privateKey, publicKey: { x: x!, y: y! } }
}
