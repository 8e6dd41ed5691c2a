import { lazy } from "react";

// This view is large, and few users open it each day. So its code is loaded only when the user opens it.
export default lazy(() => import("./Usage"));

declare module "../../navigation" {
  interface Views {
    usage: true;
  }
}
