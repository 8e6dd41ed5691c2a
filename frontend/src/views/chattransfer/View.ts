import { lazy } from "react";

export default lazy(() => import("./ChatTransferView"));

declare module "../../navigation" {
  interface Views {
    chattransfer: true;
  }
}
