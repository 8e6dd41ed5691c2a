import { lazy } from "react";

export default lazy(() => import("./RemoteControlCard"));

declare module "../../navigation" {
  interface Views {
    zelvo: true;
  }
}
