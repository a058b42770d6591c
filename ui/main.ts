import './app.css'
import ui from '@nuxt/ui/vue-plugin'
import { createApp } from 'vue'
import App from './app.vue'
import { installPlugins } from './plugins/index.ts'

const app = createApp(App).use(ui)
installPlugins(app)
app.mount('#app')
