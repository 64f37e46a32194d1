import type { Protocol } from 'devtools-protocol';
import type { Session } from '#shell/protocol';

type Headers = Protocol.Fetch.HeaderEntry[];

/**
 * Lets one of our own pages read what a server answers that knows nothing of such pages: gives the permission in the
 * server's name. Comes before the request is sent and again when it is answered.
 */
export async function permitRequest(session: Session, paused: Protocol.Fetch.RequestPausedEvent, origin: string): Promise<void> {
  const { requestId, request, responseStatusCode: responseCode, responseHeaders = [], responseErrorReason } = paused;
  const permission: Headers = [
    { name: 'access-control-allow-origin', value: origin },
    { name: 'access-control-allow-credentials', value: 'true' },
  ];
  const asked = request.headers['Access-Control-Request-Method'];
  if (asked) {
    const headers = request.headers['Access-Control-Request-Headers'];
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 204,
      responseHeaders: [
        ...permission,
        { name: 'access-control-allow-methods', value: asked },
        ...(headers ? [{ name: 'access-control-allow-headers', value: headers }] : []),
      ],
    });
  } else if (responseCode && !responseErrorReason) {
    const own = responseHeaders.filter(({ name }) => !/^access-control-/i.test(name));
    const readable = { name: 'access-control-expose-headers', value: own.map(({ name }) => name).join(', ') };
    await session.send('Fetch.continueResponse', { requestId, responseCode, responseHeaders: [...own, ...permission, readable] });
  } else {
    await session.send('Fetch.continueRequest', { requestId, ...(responseErrorReason ? {} : { interceptResponse: true }) });
  }
}
