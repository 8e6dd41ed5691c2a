import type { Arguments } from "../src/native";
import type { FakeBridge } from "./fakeBridge";

interface ServiceRequest {
  method: string;
  /** With the query, without the origin. */
  path: string;
  origin: string;
  headers: Record<string, string>;
  body: unknown;
}

type Answer = (request: ServiceRequest) => unknown;

/** An answer that is not "200": `return refusal(402, "no_balance", "余额不足")`. */
export const refusal = (status: number, code?: string, message?: string) =>
  new Refusal(status, { error: { code, message } });

class Refusal {
  constructor(
    readonly status: number,
    readonly body: unknown,
  ) {}
}

/** The vendor's account service, behind the native side: the page's own client runs in front of it. */
export class FakeService {
  readonly requests: ServiceRequest[] = [];
  /** What the page reported of its failures. */
  readonly reports: Record<string, unknown>[] = [];
  readonly faults: string[] = [];
  private readonly answers = new Map<string, Answer>();

  constructor(bridge: FakeBridge) {
    bridge.answer("desktop_route_fetch", (request) => this.handle(request));
  }

  /** `endpoint` is method and path without the query: "GET /api/status". The result is sent as JSON. */
  answer(endpoint: string, answer: Answer | object) {
    this.answers.set(endpoint, typeof answer === "function" ? (answer as Answer) : () => answer);
    return this;
  }

  requestsTo(endpoint: string) {
    return this.requests.filter(({ method, path }) => `${method} ${path.split("?")[0]}` === endpoint);
  }

  /** What the native side sends out. */
  readonly handle = async ({ url, method, headers, body }: Arguments<"desktop_route_fetch">) => {
    const { origin, pathname, search } = new URL(url);
    const request = {
      method,
      path: pathname + search,
      origin,
      headers,
      body: body ? JSON.parse(body) : null,
    };
    if (pathname === "/api/log/client") {
      this.reports.push(request.body);
      return { status: 204, headers: {}, body: "" };
    }
    this.requests.push(request);
    const answer = this.answers.get(`${method} ${pathname}`);
    if (!answer) this.faults.push(`this test gives no answer to ${method} ${pathname}`);
    const result = answer ? await answer(request) : refusal(404);
    const [status, content] = result instanceof Refusal ? [result.status, result.body] : [200, result];
    return { status, headers: {}, body: content === undefined ? "" : JSON.stringify(content) };
  };
}
