import ui from '@nuxt/ui/vue-plugin'
import { type App, createApp, h, shallowRef } from 'vue'
import RemoteDoor from './pages/remote-door.vue'
import { addIdleCallbacks } from './platform/remote/idle-callbacks.ts'
import { loadParts } from './platform/remote/load-parts.ts'
import { createRemoteBridge } from './platform/remote/remote-bridge.ts'
import { type Admission, RemoteConnection } from './platform/remote/remote-connection.ts'

/** Starts the page on a paired device. It only starts after the computer has accepted the device. */
export function startRemotely(start: () => App): void {
  addIdleCallbacks()
  const admission = shallowRef<Admission>('connecting')
  const number = shallowRef<string>()
  let app: App | undefined
  let wasRemoved = false
  function showDoor(): App {
    const door = createApp({
      render: () =>
        h(RemoteDoor, { admission: admission.value, number: number.value, onAsk: () => connection.ask() }),
    }).use(ui)
    door.mount('#app')
    return door
  }
  const connection = new RemoteConnection((now, shownNumber) => {
    admission.value = now
    number.value = shownNumber
    if (now === 'ready' && wasRemoved) location.reload()
    else if (now === 'ready' && !app) {
      door.unmount()
      Object.assign(window, { sidecar: createRemoteBridge(connection) })
      app = start()
      loadParts().catch(error => console.warn('[phone] parts of the page are loaded when needed', error))
    } else if (now === 'removed' && app && !wasRemoved) {
      // The device's pairing was removed. All data and the page itself are deleted from it. The page isn't just reloaded, because
      // the computer may no longer serve it.
      wasRemoved = true
      app.unmount()
      localStorage.clear()
      sessionStorage.clear()
      showDoor()
    }
  })
  const door = showDoor()
  // After an update, the computer no longer has the parts of the old page that weren't loaded yet. But if the network is gone, the
  // browser would show an error in place of a page that is loaded again.
  addEventListener(
    'vite:preloadError',
    () =>
      void fetch('/')
        .then(() => location.reload())
        .catch(() => {}),
  )
}
