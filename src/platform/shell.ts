/**
 * Everything the core asks of the desktop. Another shell could stand behind this door:
 * nothing else in `src/main` knows that the window is a browser's.
 */
export { isUserActive } from './activity.ts'
export { handleRequest, hasWindow, onSend, sendToWindows, type Sender } from './channels.ts'
export { dialogs, type FileFilter, type MessageBox } from './dialogs.ts'
export { openExternal, revealFile } from './open.ts'
export { secureStorage, type SecureStorage } from './secureStorage.ts'
export { notify, type Notice } from './notifications.ts'
export { isOnline, onPower } from './power.ts'
export { onQuit, quit, relaunch } from './lifecycle.ts'
export { closeWindow, openWindow, windowCaughtUp, type WindowOptions } from './window.ts'
export { listenForStarts, showRunning, takeInstance, type Instance } from './instance.ts'
