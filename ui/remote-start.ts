import ui from '@nuxt/ui/vue-plugin'
import { createApp, h, shallowRef } from 'vue'
import RemoteDoor from './pages/remote-door.vue'
import { createRemoteBridge } from './platform/remote/remote-bridge.ts'
import { type Admission, RemoteConnection } from './platform/remote/remote-connection.ts'

/** On another device the page has to be let in before it can start. */
export function startRemotely(start: () => void): void {
  const admission = shallowRef<Admission>('connecting')
  let isStarted = false
  const connection = new RemoteConnection(now => {
    admission.value = now
    if (now === 'ready' && !isStarted) {
      isStarted = true
      door.unmount()
      Object.assign(window, { sidecar: createRemoteBridge(connection) })
      start()
    }
    // Nothing of what it showed stays on a device that was removed.
    if (now === 'refused' && isStarted) location.reload()
  })
  const door = createApp({
    render: () => h(RemoteDoor, { admission: admission.value, onAsk: () => connection.ask() }),
  }).use(ui)
  door.mount('#app')
}
