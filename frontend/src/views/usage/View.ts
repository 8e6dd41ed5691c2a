import { lazy } from "react";

// Loaded only when it is opened, because the view is large and few users open it each day. The build names
// the view's file after the imported module.
export default lazy(() => import("./Usage"));

declare module "../../navigation" {
  interface Views {
    usage: true;
  }
}
