import { lazy } from "react";

// Loaded only when it is opened, because the view is large and few users open it each day. Its chunk gets the
// name of this module.
export default lazy(() => import("./Usage"));

declare module "../../navigation" {
  interface Views {
    usage: true;
  }
}
