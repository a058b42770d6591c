import { randomBytes, randomInt } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { RemoteControlConnectionStatus, RemoteDevice } from '@shared/contract/mobile.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { DeviceKey, RemoteClient } from '@shared/remote-control/handshake.ts'
import type { Client } from '../clients.ts'
import type { Ask, Backend, Invoke, Service } from '../service.ts'
import {
  beginOfFingerprint,
  type Certificate,
  isServing,
  makeAuthority,
  makeServerCertificate,
} from './certificate.ts'
import { DeviceGate } from './device-gate.ts'
import type { Doorkeeper, KnownDevice } from './device-socket.ts'
import type { FindThread } from './judge-ai.ts'
import { KeptAnswers } from './kept-answers.ts'
import { findLocalName, listOwnAddresses } from './own-names.ts'
import { callPanes, callPanesOfEvent, isPaneOf, namePanes } from './own-panes.ts'
import { PairingSecret } from './pairing.ts'
import { RemoteServer } from './remote-server.ts'

const ASK_MS = 60_000
/** How long nobody can ask for access after the person has refused it. It doubles each time. */
const REST_MS = 60_000
const LONGEST_REST_MS = 60 * 60_000
/**
 * How many requests for access may wait at the same time. Each has to come from another address, so that a stranger can't keep
 * out the person's own phone.
 */
const MAX_QUESTIONS = 3
/** How long a device can go unused before it is removed, because a phone may have been lost. */
const UNUSED_MS = 30 * 24 * 60 * 60_000
const LOOK_MS = 30_000
/** How long after the start the server begins, because the desktop window comes first. */
const FIRST_LOOK_MS = 500
/**
 * Returns a port for this computer. The system gives those above 32768 to whatever program connects somewhere, so they may be taken at
 * the next start. Windows also reserves hundreds of them for its virtual machines, and others each time.
 */
const choosePort = () => randomInt(28_100, 30_000)
const DEVICE = 'remote-device'
const OWN = 'remote-control'
/** Records of the certificates, by address. */
const CERTIFICATE = 'remote-certificate'
/** Records of removed devices that don't know it yet. */
const REMOVED = 'remote-removed'

interface StoredDevice extends KnownDevice {
  client: RemoteClient
  pairedAtMs: number
  lastSeenAtMs: number
}
interface Question {
  requestId: string
  answer: (approve: boolean) => void
}
export interface RemoteControlOptions {
  pageFolder: string | undefined
  listAddresses: () => string[]
}
const usual = (): RemoteControlOptions => ({
  pageFolder: process.env.ORVO_PAGE,
  listAddresses: listOwnAddresses,
})

/**
 * Lets other devices in the same network use this computer. The server runs only while a device is paired, or while a pairing
 * link can be used.
 */
export function createRemoteControlService(
  backend: Backend,
  invoke: Invoke,
  ask: Ask,
  findThread: FindThread,
  { pageFolder, listAddresses }: RemoteControlOptions = usual(),
): Service {
  const gate = new DeviceGate(backend, invoke, findThread)
  const documents = () => backend.database.documents
  const listDevices = () => documents().list<StoredDevice>(DEVICE)
  const present = new Map<Client, () => void>()
  let link: PairingSecret | undefined
  let linkTimer: NodeJS.Timeout | undefined
  /** Requests for access that wait for the person, by the device's address. */
  const questions = new Map<string, Question>()
  let restsUntil = 0
  let rest = REST_MS
  let server: RemoteServer | undefined
  let servedAt = ''
  let lastError: string | null = null
  let isClosed = false

  const webAddress = ({ place }: RemoteServer) => `https://${listAddresses()[0]}:${place.port}/`
  /** Whether a device may connect and stay. */
  const isExpected = () => listDevices().length > 0 || link?.isOpen === true
  function readStatus(): RemoteControlConnectionStatus {
    const devices = listDevices()
    const last = Math.max(0, ...devices.map(device => device.lastSeenAtMs))
    return {
      state: server && isExpected() ? 'connected' : devices.length ? 'disconnected' : 'signedOut',
      lastConnectedAt: last ? new Date(last).toISOString() : null,
      lastError,
      authFailure: false,
    }
  }
  let told: string | undefined
  function tellStatus(): void {
    const status = readStatus()
    if (told === JSON.stringify(status)) return
    told = JSON.stringify(status)
    backend.emit('remote-control-connection:changed', status)
  }

  /**
   * Returns the certificate of an address. It is kept as long as possible, because a phone asks the person to accept each new one,
   * and doesn't connect by itself until then.
   */
  function readCertificate(address: string): Certificate {
    const authority = documents().get<Certificate>(OWN, 'authority') ?? makeAuthority()
    documents().put(OWN, 'authority', authority)
    // Earlier versions had one certificate for all addresses.
    const known = [CERTIFICATE, OWN].map(kind =>
      documents().get<Certificate>(kind, kind === OWN ? 'server' : address),
    )
    const names = [address, findLocalName()].filter(name => name !== null)
    const own =
      known.find(made => made && isServing(made, address)) ?? makeServerCertificate(names, authority)
    documents().put(CERTIFICATE, address, own)
    return { key: own.key, cert: own.cert + authority.cert }
  }
  const fingerprint = () => beginOfFingerprint(readCertificate(listAddresses()[0]!))
  async function listen(addresses: string[]): Promise<void> {
    if (!pageFolder || !existsSync(join(pageFolder, 'index.html')))
      throw new Error('This version of Orvo has no page for other devices.')
    if (!addresses.length) throw new Error('This computer is in no private network.')
    const localName = findLocalName()
    const names = [...addresses, ...(localName ? [localName] : [])]
    const open = async (port: number) => {
      const next = new RemoteServer({ addresses, names, port, certify: readCertificate }, pageFolder, door)
      await next.listen()
      return next
    }
    const known = documents().get<number>(OWN, 'port') ?? choosePort()
    server = await open(known).catch((error: NodeJS.ErrnoException) => {
      // Windows has the second code for ports that it has reserved.
      if (!['EADDRINUSE', 'EACCES'].includes(error.code ?? '')) throw error
      // Another port can't be used, because paired devices know this computer by it.
      if (listDevices().length)
        throw new Error(`Port ${known} is in use by another program, or by the system.`)
      return open(choosePort())
    })
    documents().put(OWN, 'port', server.place.port)
  }
  function stop(): void {
    server?.close()
    server = undefined
  }

  function forgetDevice(id: string): void {
    documents().delete(DEVICE, id)
    for (const part of ['workspace', 'explorer']) documents().delete('ui', `${part}:${id}`)
    for (const [client, showOut] of present) if (client.device === id) showOut()
    // Removes the panes of the device. Terminals that it has started keep running.
    for (const { paneId } of documents().list<{ paneId: string }>('terminal-pane'))
      if (isPaneOf(id, paneId))
        invoke('drop_terminal_pane', { paneId }).catch(error => console.error('[remote]', error))
    backend.emit('remote-devices:changed', null)
  }
  const isPresent = (id: string) => [...present.keys()].some(({ device }) => device === id)
  function noteSeen(id: string): void {
    const device = documents().get<StoredDevice>(DEVICE, id)
    if (device) documents().put(DEVICE, id, { ...device, lastSeenAtMs: Date.now() })
  }
  function noteGone(id: string): void {
    try {
      noteSeen(id)
    } catch {
      // The database is being repaired. When the device was last used isn't stored then, which does no harm.
    }
  }

  /**
   * Starts or stops the server. That depends on whether devices are paired, a pairing link is open, and the computer is in a
   * network.
   */
  async function settle(): Promise<void> {
    // Notes the first status without sending it. A new page reads it anyway, and an event would make the host read the page's
    // whole initial state again.
    told ??= JSON.stringify(readStatus())
    for (const { id, lastSeenAtMs } of isClosed ? [] : listDevices())
      if (lastSeenAtMs < Date.now() - UNUSED_MS && !isPresent(id)) forgetDevice(id)
    const removed = isClosed ? [] : documents().list<{ id: string; removedAtMs: number }>(REMOVED)
    for (const { id, removedAtMs } of removed)
      if (removedAtMs < Date.now() - UNUSED_MS) documents().delete(REMOVED, id)
    const isWanted = !isClosed && (listDevices().length > 0 || removed.length > 0 || link?.isOpen === true)
    const addresses = isWanted ? listAddresses() : []
    if (server && isWanted && servedAt === addresses.join()) return
    stop()
    lastError = null
    if (isWanted)
      await listen(addresses).catch((error: unknown) => {
        lastError = toErrorMessage(error)
      })
    servedAt = addresses.join()
    if (isClosed) stop()
    else tellStatus()
  }
  let settling = Promise.resolve()
  /** Starts or stops the server, one call after the other. Two servers at the same time would both want the same port. */
  const follow = () => (settling = settling.then(settle, settle))
  const firstLook = setTimeout(() => void follow(), FIRST_LOOK_MS).unref()
  const look = setInterval(() => void follow(), LOOK_MS).unref()

  function closeLink(): void {
    clearTimeout(linkTimer)
    link = undefined
  }
  function add(key: DeviceKey, client: RemoteClient): StoredDevice {
    const now = Date.now()
    // A device that is paired already may be added again by another link. It keeps its id then.
    const known = listDevices().find(device => device.key.x === key.x && device.key.y === key.y)
    const id = known?.id ?? randomBytes(12).toString('hex')
    const device = { id, key, client, pairedAtMs: now, lastSeenAtMs: now }
    documents().put(DEVICE, id, device)
    closeLink()
    backend.emit('remote-pairing:redeemed', { atMs: now, client })
    backend.emit('remote-devices:changed', null)
    return device
  }

  /**
   * Returns an event as a device may see it. If checking the device's permissions fails, the device gets nothing, and the code
   * that sent the event isn't affected.
   */
  const translate: typeof gate.translate = (event, payload) => {
    try {
      return gate.translate(event, payload)
    } catch {
      return undefined
    }
  }

  const door: Doorkeeper = {
    kept: new KeptAnswers(),
    find(id) {
      const device = documents().get<StoredDevice>(DEVICE, id)
      // The next look stops the server if it ran only for this device.
      if (!device) documents().delete(REMOVED, id)
      return device
    },
    redeem(proof, nonce, origin, key, client) {
      if (link?.isProvenBy(proof, nonce, origin, key)) return add(key, client)
      if (link && !link.isOpen) {
        closeLink()
        backend.emit('remote-pairing:link-ended', null)
      }
      return null
    },
    async ask(key, client, number, from, gone) {
      if (questions.has(from) || questions.size >= MAX_QUESTIONS || Date.now() < restsUntil) return null
      const requestId = randomBytes(12).toString('hex')
      const expiresAtMs = Date.now() + ASK_MS
      const isAllowed = await new Promise<boolean>(answer => {
        questions.set(from, { requestId, answer })
        setTimeout(answer, ASK_MS, false).unref()
        gone.addEventListener('abort', () => answer(false))
        backend.emit('remote-pairing:request', {
          requestId,
          expiresAtMs,
          client,
          number,
          fingerprint: fingerprint(),
        })
      })
      questions.delete(from)
      if (!isAllowed) {
        restsUntil = Date.now() + rest
        rest = Math.min(2 * rest, LONGEST_REST_MS)
      }
      return isAllowed && !gone.aborted ? add(key, client) : null
    },
    enter(client, tell, showOut) {
      noteSeen(client.device!)
      const leave = backend.connect(client, (event, payload) => {
        const translated = translate(event, payload)
        // Compares with undefined, because some events have null as their content.
        if (translated !== undefined) tell(event, callPanesOfEvent(client.device!, event, translated))
      })
      const goOut = () => {
        present.delete(client)
        leave()
      }
      present.set(client, () => {
        goOut()
        showOut()
      })
      backend.emit('remote-devices:changed', null)
      tellStatus()
      return () => {
        goOut()
        if (isClosed) return
        noteGone(client.device!)
        backend.emit('remote-devices:changed', null)
      }
    },
    async answer(name, asked, from) {
      const payload = namePanes(from.device!, name, asked)
      try {
        await gate.require(name, payload)
      } catch (error) {
        return { error: toErrorMessage(error) }
      }
      // The device may have disconnected or been removed while its permissions were checked.
      if (!present.has(from)) {
        const isPaired = documents().get(DEVICE, from.device!)
        return {
          error: isPaired ? 'The connection was lost before it began.' : 'This device is no longer paired.',
        }
      }
      const answer = await ask(name, payload, from)
      try {
        if ('error' in answer) return answer
        return { result: callPanes(from.device!, name, gate.conceal(answer.result, name)) }
      } catch (error) {
        return { error: toErrorMessage(error) }
      }
    },
  }

  return {
    handlers: {
      async get_remote_control_connection_status() {
        await follow()
        return readStatus()
      },
      async retry_remote_control_connection() {
        await follow()
        return readStatus()
      },
      async create_remote_pairing_link() {
        closeLink()
        // The person has asked for a link, so they expect a device. Earlier refusals no longer count.
        restsUntil = 0
        rest = REST_MS
        const fresh = (link = new PairingSecret())
        linkTimer = setTimeout(() => void follow(), fresh.expiresAtMs - Date.now() + 100).unref()
        await follow()
        if (!server) throw new Error(lastError ?? 'This computer cannot be reached.')
        const url = `${webAddress(server)}#pair=${fresh.text}`
        return { url, expiresAtMs: fresh.expiresAtMs, fingerprint: fingerprint() }
      },
      get_remote_web_url: () => (server ? webAddress(server) : null),
      async cancel_remote_pairing_link() {
        closeLink()
        await follow()
        return null
      },
      respond_pairing_request({ requestId, approve }) {
        const question = [...questions.values()].find(asked => asked.requestId === requestId)
        if (!question) throw new Error('This request is over.')
        question.answer(approve)
        return null
      },
      list_remote_devices: () =>
        listDevices()
          .map(({ id, client, pairedAtMs, lastSeenAtMs }): RemoteDevice => ({
            id,
            client,
            pairedAtMs,
            lastSeenAtMs,
            isConnected: isPresent(id),
          }))
          .toSorted((one, other) => other.lastSeenAtMs - one.lastSeenAtMs),
      async remove_remote_device({ deviceId }) {
        // A phone that is away keeps showing what it has loaded, until it comes back and is refused.
        if (!isPresent(deviceId))
          documents().put(REMOVED, deviceId, { id: deviceId, removedAtMs: Date.now() })
        forgetDevice(deviceId)
        await follow()
        return null
      },
    },
    close() {
      isClosed = true
      clearTimeout(firstLook)
      clearInterval(look)
      closeLink()
      stop()
    },
  }
}
