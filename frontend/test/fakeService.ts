import type { Arguments } from "../src/native";
import type { FakeBridge } from "./fakeBridge";

interface ServiceRequest {
  method: string;
  /** With the query, but without the origin. */
  path: string;
  origin: string;
  headers: Record<string, string>;
  body: unknown;
}

type Answer = (request: ServiceRequest) => unknown;

/** Returns an answer with an error status: `return refusal(402, "no_balance", "余额不足")`. */
export const refusal = (status: number, code?: string, message?: string) =>
  new Refusal(status, { error: { code, message } });

class Refusal {
  constructor(
    readonly status: number,
    readonly body: unknown,
  ) {}
}

/** A fake account service. The page sends requests as usual, but `FakeBridge` passes them to this class. */
export class FakeService {
  readonly requests: ServiceRequest[] = [];
  /** The failures that the page has reported. */
  readonly reports: Record<string, unknown>[] = [];
  readonly faults: string[] = [];
  private readonly answers = new Map<string, Answer>();

  constructor(bridge: FakeBridge) {
    bridge.answer("desktop_route_fetch", (request) => this.handle(request));
  }

  /** Sets what an endpoint like "GET /api/status" answers, whatever the query. The answer is sent as JSON. */
  answer(endpoint: string, answer: Answer | object) {
    this.answers.set(endpoint, typeof answer === "function" ? (answer as Answer) : () => answer);
    return this;
  }

  requestsTo(endpoint: string) {
    return this.requests.filter(({ method, path }) => `${method} ${path.split("?")[0]}` === endpoint);
  }

  /** Answers a request in place of the real account service. */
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
