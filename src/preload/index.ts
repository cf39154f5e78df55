import { SHELL_CHANNELS } from '../shared/wire.ts'
import { watchActivity } from './activity.ts'
import { createApi } from './api.ts'
import { connect } from './connection.ts'
import { handLinksOn } from './links.ts'
import { showNotices } from './notices.ts'

const connection = connect()
Object.defineProperty(globalThis, 'kivo', { value: createApi(connection), enumerable: true })
handLinksOn((url) => connection.send(SHELL_CHANNELS.openLink, [url]))
showNotices(connection)
// Without it the user counts as away, and phones are told what the window shows as well.
watchActivity((active) => connection.send(SHELL_CHANNELS.activity, [active])).catch(console.warn)
