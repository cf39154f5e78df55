// `npm run dev`: the application with a window that takes over every change of its views at once.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { startUnlessRunning } from './application.mjs'

await startUnlessRunning(async () => {
  // The build tool changes its environment, which must stay the user's own here.
  const server = fork(fileURLToPath(new URL('pageServer.mjs', import.meta.url)))
  const [address] = await once(server, 'message')
  server.unref()
  server.channel.unref()
  process.env.KIVO_RT_DEV_SERVER = address
})
