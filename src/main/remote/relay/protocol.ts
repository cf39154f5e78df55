import * as z from 'zod'
import { LABELS } from './labels.ts'

export const LIMITS = Object.freeze({
  frameBytes: 262_144,
  metadataBytes: 8192,
  payloadChars: 245_760,
  messagesPerMinute: 600,
  phones: 10,
  pairingTtlMs: 300_000,
  chunkBytes: 98_304,
  transferBytes: 26_214_400,
  transferTimeoutMs: 60_000,
  concurrentTransfers: 2,
  heartbeatMs: 20_000,
  authTimeoutMs: 10_000,
})

/** Close codes of the relay's connections. */
export const CLOSE = Object.freeze({
  invalid: 1008,
  tooLarge: 1009,
  restart: 1012,
  replaced: 4001,
  revoked: 4003,
  auth: 4004,
})

export const ErrorCode = z.enum([
  'UNAUTHENTICATED',
  'FORBIDDEN',
  'DESKTOP_OFFLINE',
  'DEVICE_OFFLINE',
  'DEVICE_REVOKED',
  'PAIRING_EXPIRED',
  'PAIRING_USED',
  'PAIRING_INVALID',
  'MESSAGE_TOO_LARGE',
  'RATE_LIMITED',
  'UNSUPPORTED_VERSION',
  'INVALID_MESSAGE',
  'INTERNAL',
  'PUSH_UNAVAILABLE',
  'BACKPRESSURE',
])
export type ErrorCode = z.infer<typeof ErrorCode>

const b64 = z.string().regex(/^[A-Za-z0-9_-]+$/)
export const id = b64.min(16).max(64)
/** Any value of 32 bytes: a key, a hash, a nonce, a token. */
export const publicKey = b64.length(43)
export const signature = b64.length(86)
const opaque = z.string().min(1).max(LIMITS.payloadChars)
const pairingBlob = z.string().min(1).max(4096)
export const absoluteUrl = z.string().refine((text) => URL.canParse(text), 'Not an absolute URL')

const base = { v: z.literal(1) }
const request = { ...base, id }
const response = { ...base, replyTo: id }

export const Role = z.enum(['desktop', 'phone'])
export type Role = z.infer<typeof Role>

export const Peer = z.strictObject({ deviceId: id, publicKey, role: Role })
export type Peer = Readonly<z.infer<typeof Peer>>

const peers = z.array(Peer).max(LIMITS.phones)

/** What a device sends to the relay. */
export const ClientMessage = z.discriminatedUnion('type', [
  z.strictObject({
    ...request,
    type: z.literal('hello'),
    role: Role,
    deviceId: id,
    publicKey,
    versions: z.array(z.int()).min(1).max(8),
    clientVersion: z.string().max(64),
  }),
  z.strictObject({ ...request, type: z.literal('auth'), signature }),
  z.strictObject({ ...request, type: z.literal('desktop_register') }),
  z.strictObject({
    ...request,
    type: z.literal('pair_offer_create'),
    pairingId: id,
    tokenHash: publicKey,
    expiresAt: z.int().positive(),
  }),
  z.strictObject({
    ...request,
    type: z.literal('pair_claim'),
    pairingId: id,
    token: publicKey,
    payload: pairingBlob,
  }),
  z.strictObject({ ...request, type: z.literal('pair_reply'), pairingId: id, payload: pairingBlob }),
  z.strictObject({ ...request, type: z.literal('pair_confirm'), pairingId: id, payload: pairingBlob }),
  z.strictObject({ ...request, type: z.literal('pair_complete'), pairingId: id, phoneId: id }),
  z.strictObject({ ...request, type: z.literal('pair_reject'), pairingId: id }),
  z.strictObject({ ...request, type: z.literal('send'), to: id, payload: opaque }),
  z.strictObject({ ...request, type: z.literal('list_devices') }),
  z.strictObject({ ...request, type: z.literal('revoke_device'), deviceId: id }),
  z.strictObject({ ...request, type: z.literal('unpair') }),
  z.strictObject({
    ...request,
    type: z.literal('push_register'),
    provider: z.enum(['apns', 'fcm']),
    token: z.string().min(16).max(4096),
    environment: z.enum(['production', 'sandbox']),
  }),
  z.strictObject({ ...request, type: z.literal('push_send'), phoneId: id, hint: id.exactOptional() }),
  z.strictObject({ ...request, type: z.literal('ping') }),
  z.strictObject({ ...request, type: z.literal('pong') }),
])
export type ClientMessage = z.infer<typeof ClientMessage>

/** A frame as its sender writes it: version and id are added on the way out. */
export type RelayRequest = ClientMessage extends infer Frame
  ? Frame extends ClientMessage
    ? Omit<Frame, 'v' | 'id'>
    : never
  : never

/** What the relay sends to a device. */
export const ServerMessage = z.discriminatedUnion('type', [
  z.strictObject({ ...response, type: z.literal('challenge'), nonce: publicKey, origin: absoluteUrl }),
  z.strictObject({ ...response, type: z.literal('auth_ok'), peers }),
  z.strictObject({ ...base, type: z.literal('error'), replyTo: id.exactOptional(), code: ErrorCode }),
  z.strictObject({ ...response, type: z.literal('ack'), status: z.enum(['ok', 'delivered', 'not_delivered']) }),
  z.strictObject({ ...response, type: z.literal('devices'), devices: peers }),
  z.strictObject({ ...base, type: z.literal('pair_forward'), pairingId: id, phone: Peer, payload: pairingBlob }),
  z.strictObject({ ...base, type: z.literal('pair_reply'), pairingId: id, payload: pairingBlob }),
  z.strictObject({ ...base, type: z.literal('pair_confirm'), pairingId: id, payload: pairingBlob }),
  z.strictObject({ ...base, type: z.literal('pair_complete'), pairingId: id, peer: Peer }),
  z.strictObject({ ...base, type: z.literal('pair_reject'), pairingId: id }),
  z.strictObject({ ...base, type: z.literal('deliver'), from: id, payload: opaque }),
  z.strictObject({ ...base, type: z.literal('presence'), desktopId: id, online: z.boolean() }),
  z.strictObject({ ...response, type: z.literal('pong') }),
])
export type ServerMessage = z.infer<typeof ServerMessage>

export const sessionStart = z.strictObject({ kind: z.literal('session_start'), key: publicKey })
export const sessionReply = z.strictObject({
  kind: z.literal('session_reply'),
  startKey: publicKey,
  key: publicKey,
  signature,
})
export const sessionFinish = z.strictObject({ kind: z.literal('session_finish'), sessionId: publicKey, signature })
export const encrypted = z.strictObject({
  kind: z.literal('encrypted'),
  sessionId: publicKey,
  counter: z.int().min(0),
  ciphertext: b64.max(LIMITS.payloadChars),
})

/** What one device sends to another; the relay sees it, and can read only the handshake. */
export const WireMessage = z.discriminatedUnion('kind', [sessionStart, sessionReply, sessionFinish, encrypted])
export type WireMessage = z.infer<typeof WireMessage>
export type SessionStart = z.infer<typeof sessionStart>
export type SessionReply = z.infer<typeof sessionReply>
export type SessionFinish = z.infer<typeof sessionFinish>
export type Encrypted = z.infer<typeof encrypted>

export type Json = null | boolean | number | string | readonly Json[] | { readonly [key: string]: Json }

// The schema library's own type for JSON copies every value; an answer can hold many thousands.
const json = z.custom<Json>(isJson, 'Not a JSON value')

function isJson(value: unknown): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true
  if (typeof value === 'number') return Number.isFinite(value)
  if (Array.isArray(value)) return value.every(isJson)
  if (typeof value !== 'object') return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return (prototype === Object.prototype || prototype === null) && Object.values(value).every(isJson)
}

const chunk = z.strictObject({
  kind: z.literal('chunk'),
  transferId: id,
  index: z.int().min(0),
  total: z
    .int()
    .min(1)
    .max(Math.ceil(LIMITS.transferBytes / LIMITS.chunkBytes)),
  sha256: publicKey,
  mime: z.string().min(1).max(128),
  data: b64.max(Math.ceil((LIMITS.chunkBytes * 4) / 3)),
})
export type Chunk = z.infer<typeof chunk>

/** What desktop and phone say to each other inside an encrypted session. */
export const AppMessage = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('command'),
    requestId: id,
    method: z.string().min(1).max(128),
    params: json,
  }),
  z.strictObject({ kind: z.literal('response'), requestId: id, result: json }),
  z.strictObject({
    kind: z.literal('error'),
    requestId: id,
    code: z.string().max(64),
    message: z.string().max(1024),
  }),
  z.strictObject({ kind: z.literal('event'), seq: z.int().min(0), name: z.string().max(128), data: json }),
  z.strictObject({ kind: z.literal('resume'), lastSeq: z.int().min(0) }),
  chunk,
])
export type AppMessage = z.infer<typeof AppMessage>

/** What a device signs to prove itself to the relay. */
export function authTranscript(nonce: string, origin: string, deviceId: string, role: Role): string {
  return JSON.stringify([LABELS.relayAuthentication, 1, nonce, origin, deviceId, role])
}
