/*
 * Mounts the Vue app at once when window.sidecar is set, and otherwise hands start to a remote
 * module loaded on demand.
 */
import './app.css'
import ui from '@nuxt/ui/vue-plugin'
import { type App as Running, createApp } from 'vue'
import App from './app.vue'
import { installPlugins } from './plugins/index.ts'

function start(): Running {
  const app = createApp(App).use(ui)
  installPlugins(app)
  app.mount('#app')
  return app
}
if (window.sidecar) start()
else void import('./remote-start.ts').then(({ startRemotely }) => startRemotely(start))
