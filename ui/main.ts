import './app.css'
import ui from '@nuxt/ui/vue-plugin'
import { createApp } from 'vue'
import App from './app.vue'
import { installPlugins } from './plugins/index.ts'
import { createPageRouter } from './router.ts'

const app = createApp(App).use(createPageRouter()).use(ui)
installPlugins(app)
app.mount('#app')
