import { lazy } from "react";

// Loaded when it is first opened, as is any large view that few users open each day. The chunk is named
// after the module.
export default lazy(() => import("./Usage"));

declare module "../../navigation" {
  interface Views {
    usage: true;
  }
}
